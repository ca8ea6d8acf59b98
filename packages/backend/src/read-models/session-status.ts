import type { BackgroundJob } from "@quillmere/schema/events/runs.ts";
import type { LoggedTurn } from "@quillmere/schema/needed-answer.ts";
import { finishedEnding } from "@quillmere/schema/session-ending.ts";
import type { SessionStatus, WaitingFor } from "@quillmere/schema/session-status.ts";
import type { FoldedSession } from "./folded-session.ts";
import type { Ending } from "./session-endings.ts";

/** Failing steps at the end of a transcript that mean the agent is stuck. */
const STUCK_AFTER = 5;

export interface Asks {
  /** Asks without an answer. */
  openAsks: WaitingFor[];
  /** The event of the newest answer. */
  lastAnswerId?: string;
}

export function loggedTurn(
  { transcript }: FoldedSession,
  { openAsks, lastAnswerId = "" }: Asks,
  jobs: readonly BackgroundJob[],
): LoggedTurn {
  const { value, id = "", at: toldAt = "" } = transcript.tip ?? {};
  // The transcript tells of an answer only once the agent has gone on.
  const tip = lastAnswerId > id ? undefined : value;
  return {
    ask: openAsks[0] ?? (tip?.kind === "calls" ? tip.asks : undefined),
    isHandedBack: tip?.kind === "answer" || tip?.kind === "interrupted",
    hasJobs: jobs.length > 0,
    toldAt,
  };
}

/** Where a session stands while something runs it. */
export function liveStatus(
  state: FoldedSession,
  waitingOn: WaitingFor | undefined,
  jobs: readonly BackgroundJob[],
  rest: Pick<SessionStatus, "pr" | "update">,
): SessionStatus {
  const tip = state.transcript.tip?.value;
  const watchesCi =
    jobs.some(({ kind }) => kind === "ci") || (tip?.kind === "calls" && tip.watchesCi);
  const status = { waitingFor: null, reason: null, ...rest };
  if (waitingOn && waitingOn !== "turn") {
    return { ...status, state: "waiting", waitingFor: waitingOn };
  }
  if (watchesCi) return { ...status, state: "ci" };
  const failures = failuresAtTheEnd(state);
  if (failures.length >= STUCK_AFTER) {
    return { ...status, state: "stuck", reason: failures.at(-1) ?? null };
  }
  if (waitingOn !== "turn") return { ...status, state: "working" };
  return hasNewPullRequest(state)
    ? { ...status, state: "pr_ready" }
    : { ...status, state: "waiting", waitingFor: "turn" };
}

/** Where it stands while nothing does; nothing is told of one that was left open. */
export function idleStatus(
  state: FoldedSession,
  ending: Ending | undefined,
  concluded: boolean,
  rest: Pick<SessionStatus, "pr" | "update">,
): SessionStatus | null {
  const status = { waitingFor: null, reason: null, ...rest };
  const finished = finishedEnding({
    movedTo: state.moved?.value.to,
    endedAt: ending?.at,
    endedReason: ending?.reason,
  });
  if (finished?.reason === "error") {
    return { ...status, state: "failed", reason: ending?.detail?.slice(0, 200) ?? null };
  }
  return finished || concluded ? { ...status, state: "done" } : null;
}

function failuresAtTheEnd({ transcript }: FoldedSession): string[] {
  const lastSuccess = transcript.steps.findLastIndex(({ failure }) => failure === null);
  return transcript.steps.slice(lastSuccess + 1).map(({ failure }) => failure ?? "");
}

/** Opened since the person's last words. */
function hasNewPullRequest({ pullRequests, transcript }: FoldedSession): boolean {
  const newest = pullRequests.at(-1);
  return newest !== undefined && newest.eventId > (transcript.prompt?.id ?? "");
}
