import { performance } from "node:perf_hooks";
import { getHeapStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

const LOOK_MS = 30_000;
/** The part of the time that a thread works. An open window alone takes far less. */
const BUSY = 0.1;
/** How much more than after the last time is worth the work, which takes a twentieth of a second. */
const WORTH_IT = 1.5;

/**
 * For a thread that lives all day. What a busy time leaves would else stay until much more work comes,
 * and may be hundreds of megabytes.
 */
export function freeMemoryAtRest(): void {
  let keptBytes = 0;
  let before = performance.eventLoopUtilization();
  const look = () => {
    const now = performance.eventLoopUtilization();
    const { utilization } = performance.eventLoopUtilization(now, before);
    before = now;
    if (utilization > BUSY || heapBytes() < keptBytes * WORTH_IT) return;
    if (collectGarbage()) keptBytes = heapBytes();
  };
  setInterval(look, LOOK_MS).unref();
}

const heapBytes = () => getHeapStatistics().total_heap_size;

/** Answers whether it could: the flag is the whole program's, and another thread may just take it back. */
function collectGarbage(): boolean {
  // New contexts alone hear of the flag.
  setFlagsFromString("--expose-gc");
  const collect = runInNewContext("globalThis.gc");
  // While it is set, Node compiles all that it loads anew: what it has kept counts for other flags.
  setFlagsFromString("--no-expose-gc");
  // Any other flavor leaves young objects the room that they had while there was much to do.
  collect?.({ type: "major", flavor: "last-resort" });
  return collect !== undefined;
}
