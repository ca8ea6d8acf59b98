import type { WaitingRun } from "@quillmere/schema/bridge/machine.ts";
import type { RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";

/** Tells a person at a terminal which run waits for their yes, and what they type. */
export function waitingRunLines(run: WaitingRun): string[] {
  const { repository, harness, mode, defaultMode = mode, title, sessionId, requestId } = run;
  const approve = `  quillmere runtime approve ${repository} --harness ${harness}`;
  return [
    `A run waits for your yes: ${labelOf(harness)} in ${repository}, "${title}".`,
    `It works in a git worktree of its own and ${run.modeMeans}. To allow it:`,
    ...(run.approved ? [] : [`${approve} --mode ${defaultMode}`]),
    ...(run.skips ? [`${approve} --run ${requestId}`] : []),
    "To refuse it:",
    `  quillmere runtime decline ${sessionId}`,
  ];
}

export function startedRunLine({ harness, repository, sessionId }: RunRequestedPayload): string {
  const where = `${labelOf(harness)} works in ${repository.fullName} now.`;
  return `${where} Follow it with quillmere tui ${sessionId.slice(0, 8)}`;
}

function labelOf(harness: string): string {
  return harnessById(harness)?.label ?? harness;
}
