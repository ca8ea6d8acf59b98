import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { FAST_MINUTE_MS } from "../test-app.ts";

// The test app in a hurry: what it repeats comes as often as if a minute passed in a moment.
const repeat = globalThis.setInterval;
const TIMES_FASTER = 60_000 / FAST_MINUTE_MS;
let isInHurry = true;
const setInterval = (work: () => void, ms: number) => {
  let turns = 0;
  return repeat(() => {
    turns += 1;
    if (isInHurry || turns % TIMES_FASTER === 0) work();
  }, ms / TIMES_FASTER);
};
/** From now on a minute takes a minute. */
const comeToRest = () => {
  isInHurry = false;
};
// New contexts alone hear of the flag.
setFlagsFromString("--expose-gc");
Object.assign(globalThis, { setInterval, comeToRest, gc: runInNewContext("gc") });
await import("../main.ts");
