import { RunDot, type Tone } from "../marks/run-dot.tsx";
import type { RunState } from "../session-state/run-state.ts";

export const RUN_TONE: Record<RunState, Tone> = {
  running: "run",
  failed: "fail",
  done: "done",
  "left-open": "open",
  ended: "open",
  "never-started": "open",
};

/** The dot in front of a run's state: filled for one that happened. */
export function RunStateDot({ state }: { state: RunState }) {
  return <RunDot tone={RUN_TONE[state]} live={state === "running"} />;
}
