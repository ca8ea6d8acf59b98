import type { ChildProcess } from "node:child_process";

/** A started program. `ended` settles once, also when the program could not be started. */
export interface Child {
  kill: (signal: "SIGTERM" | "SIGKILL") => void;
  ended: Promise<void>;
}

export function childOf(process: ChildProcess): Child {
  return {
    kill: (signal) => void process.kill(signal),
    ended: new Promise((resolve) => {
      process.on("exit", () => resolve());
      // An error after the start is a signal that did not arrive: the program still runs.
      process.on("error", () => process.pid === undefined && resolve());
    }),
  };
}
