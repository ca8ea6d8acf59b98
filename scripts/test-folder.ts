import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import { endProcesses, processesNaming } from "@quillmere/desktop-host/test-processes.ts";

/**
 * Gives all tests of a run one temporary folder, and removes it with what they left in there, also when
 * the run is interrupted. Its name is short, since sockets lie in it.
 */
export default function makeTestFolder(): void {
  // A Mac's own one takes half of the 104 bytes that a socket's path may have.
  const parent = process.platform === "darwin" ? "/tmp" : tmpdir();
  // Git and others tell its real name, on Windows the long one.
  const folder = mkdtempSync(path.join(realpathSync.native(parent), "qt-"));
  Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder });
  process.once("exit", () => {
    // Whatever still runs would make its files anew.
    if (process.platform === "linux") endAllIn(folder);
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Windows keeps a folder in which something runs, and takes its time to tell what that is.
      endAllIn(folder);
      removeTestFolder(folder);
    }
  });
}

/** Until none is left that another one has started meanwhile. */
function endAllIn(folder: string): void {
  if (endProcesses(processesNaming(folder))) endAllIn(folder);
}
