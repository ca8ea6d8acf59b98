import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

/**
 * Gives all tests of a run one temporary folder, and removes it with what they left in there. Its
 * name is short, since sockets lie in it.
 */
export default function makeTestFolder(): () => void {
  const folder = mkdtempSync(path.join(tmpdir(), "qt-"));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
