import { rmSync } from "node:fs";
import { blockFor } from "./files/block.ts";

const LONGEST_WAIT_MS = 3_000;

/** Those that last as long as this process. */
const lasting: string[] = [];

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

/** For measures, which run one after the other in one process. */
export function removeAtExit(folder: string): void {
  if (lasting.length === 0) process.once("exit", () => lasting.forEach(removeTestFolder));
  lasting.push(folder);
}
