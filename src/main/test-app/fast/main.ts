import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { FAST_MINUTE_MS } from "../test-app.ts";

// The test app in a hurry: what it repeats comes as often as if a minute passed in a moment.
const repeat = globalThis.setInterval;
const setInterval = (work: () => void, ms: number) => repeat(work, (ms * FAST_MINUTE_MS) / 60_000);
// New contexts alone hear of the flag.
setFlagsFromString("--expose-gc");
Object.assign(globalThis, { setInterval, gc: runInNewContext("gc") });
await import("../main.ts");
