import { setImmediate } from "node:timers/promises";

const LONGEST_HOLD_MS = 12;

/** Lets the rest of the process run whenever work has held it for a while. */
export function breather(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < LONGEST_HOLD_MS) return;
    await setImmediate();
    since = performance.now();
  };
}
