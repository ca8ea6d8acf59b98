import type { KnowledgeStatusView } from "@quillmere/schema/knowledge-status.ts";
import type { ReadContext } from "../read-context.ts";
import { visibleTo } from "../read-models/access.ts";
import { type KnowledgeRunEvent, knowledgeRunEvents } from "../read-models/knowledge-runs.ts";
import { IS_WORK } from "../read-models/session-rows.ts";
import { nextPass } from "./next-pass.ts";
import { failedTries, isWriting } from "./schedule.ts";

/** How the writing of docs from sessions stands. Null where nothing writes them. */
export function knowledgeStatus(
  context: ReadContext,
  { hasWriter }: { hasWriter: boolean },
): KnowledgeStatusView | null {
  const { sql, now } = context;
  const runs = knowledgeRunEvents(sql);
  if (!hasWriter && runs.length === 0) return null;
  const failed = failedTries(runs, now);
  const next = hasWriter ? nextPass(context, runs).next : null;
  // While it is queued, people read that the sessions are being summarized first.
  const isQueued = runs.length === 0 && (next?.kind === "summarizing" || next?.kind === "later");
  const [last] = runs;
  return {
    state: isWriting(runs, now)
      ? "writing"
      : failed.length > 0
        ? "failed"
        : isQueued
          ? "queued"
          : "idle",
    startedAt: last ? startOf(runs, last) : null,
    // Nobody has to ask for a pass.
    requestedAt: null,
    next,
    failures: failed.length > 0 ? failuresIn(failed) : null,
    sessions: sessionCounts(context),
    lastRun: lastWriting(runs),
  };
}

/** When the pass began that an event belongs to. */
function startOf(runs: readonly KnowledgeRunEvent[], run: KnowledgeRunEvent): string {
  return runs.slice(runs.indexOf(run)).find(({ kind }) => kind === "started")?.at ?? run.at;
}

function failuresIn(failed: readonly KnowledgeRunEvent[]): KnowledgeStatusView["failures"] {
  const reasons = failed.map((run) => (run.kind === "failed" ? run.reason : null));
  const [reason = null] = reasons;
  const other = reasons.findIndex((one) => one !== reason);
  return { count: failed.length, reason, sameReason: other === -1 ? failed.length : other };
}

function lastWriting(runs: readonly KnowledgeRunEvent[]): KnowledgeStatusView["lastRun"] {
  for (const run of runs) {
    if (run.kind !== "ran" || run.docs.created + run.docs.updated === 0) continue;
    const { created, updated } = run.docs;
    return { at: run.at, startedAt: startOf(runs, run), created, updated };
  }
  return null;
}

function sessionCounts({ sql, caller }: ReadContext): KnowledgeStatusView["sessions"] {
  const counts = sql.get<{ visible: number; summarized: number }>`
    SELECT count(*) AS visible, count(distillate) AS summarized
    FROM session_rows LEFT JOIN conclusions USING (session_id)
    WHERE listed = 1 AND ${IS_WORK} AND ${visibleTo(caller)}`;
  return counts ?? null;
}
