import { setTimeout as sleep } from "node:timers/promises";

const TRIES = 1000;

/** For tests: waits for a condition, as long as a busy machine may need. */
export async function eventually(check: () => void): Promise<void> {
  for (let left = TRIES; ; left -= 1) {
    try {
      check();
      return;
    } catch (error) {
      if (left === 0) throw error;
    }
    await sleep(20);
  }
}
