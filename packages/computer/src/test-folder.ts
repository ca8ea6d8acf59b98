import { rmSync } from "node:fs";
import { blockFor } from "./files/block.ts";

const LONGEST_WAIT_MS = 3_000;

/** For tests. Windows keeps a folder until the last program that worked in it is gone. */
export function removeTestFolder(folder: string): void {
  for (let waitMs = 50; ; waitMs *= 2) {
    try {
      rmSync(folder, { recursive: true, force: true });
      return;
    } catch (error) {
      if (waitMs > LONGEST_WAIT_MS) throw error;
      blockFor(waitMs);
    }
  }
}
