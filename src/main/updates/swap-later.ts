/** What `SWAP_LATER` gets, as JSON in its one argument. */
export interface LaterSwap {
  folder: string;
  /** Takes the folder's place. */
  next: string;
  /** Where the folder goes. */
  previous: string;
  /** Runs afterwards, whichever build is there; may be empty. */
  start: string[];
}

/**
 * Windows moves no folder that a program runs from. So this runs on a copy of Node outside the folder
 * and tries until the app has ended. When something else holds the folder, the old build stays.
 */
export const SWAP_LATER = `
const { renameSync } = require("node:fs");
const { folder, next, previous, start } = JSON.parse(process.argv[1]);
function moves(from, to, ms) {
  for (const end = Date.now() + ms; Date.now() < end; ) {
    try {
      renameSync(from, to);
      return true;
    } catch {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
    }
  }
  return false;
}
if (moves(folder, previous, 10_000) && !moves(next, folder, 1_000)) moves(previous, folder, 60_000);
const [program, ...args] = start;
const options = { detached: true, stdio: "ignore", windowsHide: true };
if (program) require("node:child_process").spawn(program, args, options).unref();
`;
