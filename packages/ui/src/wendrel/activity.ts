import { plural } from "@quillmere/schema/words.ts";
import type { ReplyStep } from "./recorded-conversation.ts";
import { stepLabel } from "./step-words.ts";

/** From then on a read says how long it has run. */
const SLOW_STEP_MS = 5_000;

const running = (steps: readonly ReplyStep[]) => steps.filter(({ status }) => status === "running");

/** The read to name while the answer is worked on: the oldest that runs, else the newest. */
export const currentStep = (steps: readonly ReplyStep[]): ReplyStep | undefined =>
  running(steps)[0] ?? steps.at(-1);

export const othersRunning = (steps: readonly ReplyStep[]): number =>
  Math.max(0, running(steps).length - 1);

export function liveLabel({ step, status }: ReplyStep, elapsedMs: number, others: number): string {
  const label = stepLabel(step, status);
  if (status !== "running") return label;
  const more = others > 0 ? `, and ${plural(others, "more read", "more reads")}` : "";
  const seconds = Math.floor(elapsedMs / 1_000);
  return `${label}${more}${elapsedMs >= SLOW_STEP_MS ? ` (still working, ${seconds} s)` : ""}`;
}
