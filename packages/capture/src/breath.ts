import { setImmediate } from "node:timers/promises";

const LONGEST_HOLD_MS = 12;

/** When the rest of the process could run last. */
let since = performance.now();
let latestTurn = Promise.resolve();

/**
 * Lets the rest of the process run whenever work has held it for a while. All who call it share that
 * while, and go on one by one: many files that are read at once hold up nobody longer than one does.
 */
export async function breathe(): Promise<void> {
  if (performance.now() - since < LONGEST_HOLD_MS) return;
  latestTurn = latestTurn.then(async () => {
    await setImmediate();
    since = performance.now();
  });
  await latestTurn;
}
