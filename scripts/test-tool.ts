import path from "node:path";
import { isBuilt } from "./build.ts";

/**
 * Lets tests that only use the command-line tool run the built one: it and its daemon start in half
 * the processor time. After a change of a source, and before the next build, they run the sources.
 */
export default function chooseTestTool(): void {
  if (!isBuilt()) return;
  const built = path.join(import.meta.dirname, "../dist/tool/bin/quillmere.js");
  process.env.QUILLMERE_TEST_TOOL = built;
}
