import type { WaitingRun } from "@quillmere/schema/bridge/machine.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";

/** Tells a person at a terminal which run waits for their yes, and what they type. */
export function waitingRunLines(run: WaitingRun): string[] {
  const { repository, harness, mode, defaultMode = mode, title, sessionId, requestId } = run;
  const agent = harnessById(harness)?.label ?? harness;
  const approve = `  quillmere runtime approve ${repository} --harness ${harness}`;
  return [
    `A run waits for your yes: ${agent} in ${repository}, "${title}".`,
    `It works in a git worktree of its own and ${run.modeMeans}. To allow it:`,
    ...(run.approved ? [] : [`${approve} --mode ${defaultMode}`]),
    ...(run.skips ? [`${approve} --run ${requestId}`] : []),
    "To refuse it:",
    `  quillmere runtime decline ${sessionId}`,
  ];
}
