import path from "node:path";
import { isAppBuilt } from "./build.ts";

/**
 * Lets tests that only use the app, the command-line tool, the daemon or a store's threads run the
 * built ones: they start in half the processor time. After a change of a source, and before the next
 * build, they run the sources.
 */
export default function chooseTestBuild(): void {
  if (isAppBuilt()) process.env.QUILLMERE_TEST_BUILD = path.join(import.meta.dirname, "../dist");
}
