import type { NextKnowledgeRun } from "@quillmere/schema/knowledge-status.ts";
import type { KnowledgeRunEvent } from "../read-models/knowledge-runs.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** Docs are written once nothing new has come for this long: each pass reads everything again. */
const QUIET_MS = 20 * MINUTE;
/** Sessions that keep being summarized hold up the docs no longer than this. */
const LONGEST_WAIT_MS = 2 * 60 * MINUTE;
const MOST_IN_A_DAY = 4;

/** After a failure, and twice as long after each further one. */
const FIRST_REST_MS = 15 * MINUTE;
const LONGEST_REST_MS = 6 * 60 * MINUTE;

/** A pass that has said nothing for so long is over: its computer was switched off. */
const LONGEST_PASS_MS = 30 * MINUTE;

/** What came since the last pass that got to its end. */
export interface NewSources {
  /** The oldest and the newest summary or remembered statement; null when there is none. */
  since: string | null;
  until: string | null;
  /** Sessions that wait to be summarized. */
  pending: number;
  /** More wait than `pending` says. */
  pendingCapped?: boolean;
}

/** The newest source that a pass has seen. */
export function seenUntil(runs: readonly KnowledgeRunEvent[]): string {
  const last = runs.find((run) => run.kind === "ran");
  return (last?.kind === "ran" && last.sourcesAt) || "";
}

/** A pass is under way. */
export function isWriting([last]: readonly KnowledgeRunEvent[], now: number): boolean {
  return last?.kind === "started" && now - Date.parse(last.at) < LONGEST_PASS_MS;
}

/** The latest tries that did not get to their end, the newest first. */
export function failedTries(runs: readonly KnowledgeRunEvent[], now: number): KnowledgeRunEvent[] {
  const since = runs.findIndex(({ kind }) => kind === "ran");
  const tries = since === -1 ? runs : runs.slice(0, since);
  return tries.filter(({ kind }, place) => {
    if (kind === "failed") return true;
    // Nothing is known of its end.
    const next = tries[place - 1];
    return next ? next.kind === "started" : !isWriting(runs, now);
  });
}

/** When docs are written next, going by the passes so far. Nothing while there is nothing new. */
export function nextRun(
  runs: readonly KnowledgeRunEvent[],
  { since, until, ...waiting }: NewSources,
  now: number,
): NextKnowledgeRun | null {
  const { pending } = waiting;
  if (until === null && pending === 0) return null;

  const today = runs.filter(({ kind, at }) => kind === "ran" && now - Date.parse(at) < DAY);
  const first = today.at(MOST_IN_A_DAY - 1);
  if (first) return { kind: "later", at: timeOf(Date.parse(first.at) + DAY) };

  const failed = failedTries(runs, now);
  const rest = Math.min(FIRST_REST_MS * 2 ** (failed.length - 1), LONGEST_REST_MS);
  const restedAt = failed[0] ? Date.parse(failed[0].at) + rest : 0;
  if (restedAt > now) return { kind: "at", at: timeOf(restedAt), why: "rest" };

  const waitedAt = (since ? Date.parse(since) : now) + LONGEST_WAIT_MS;
  if (pending > 0 && waitedAt > now) {
    return { kind: "summarizing", ...waiting, by: timeOf(waitedAt) };
  }
  if (until === null) return null;
  const quietAt = Math.min(Date.parse(until) + QUIET_MS, waitedAt);
  return quietAt > now ? { kind: "at", at: timeOf(quietAt), why: "quiet" } : { kind: "now" };
}

function timeOf(ms: number): string {
  return new Date(ms).toISOString();
}
