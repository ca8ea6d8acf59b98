import { setFlagsFromString } from "node:v8";

/**
 * For programs that run all day. Node spreads even its smallest garbage collections over several
 * threads: at rest that is most of what wakes a program, and at work it gains no time.
 */
export function collectInOneThread(): void {
  setFlagsFromString("--no-parallel-scavenge");
}
