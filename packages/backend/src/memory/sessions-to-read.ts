import { neededAnswer } from "@quillmere/schema/needed-answer.ts";
import type { ReadContext } from "../read-context.ts";
import { visibleTo } from "../read-models/access.ts";
import { IS_OPEN } from "../read-models/asks.ts";
import { isLive, type LivenessColumns } from "../read-models/liveness.ts";
import type { RowContext } from "../read-models/session-list.ts";
import { IS_WORK } from "../read-models/session-rows.ts";
import { part, type SqlPart } from "../store/sql.ts";
import type { MemoryInUse } from "./memory-in-use.ts";
import { DETAILED, type VersionKey } from "./versions.ts";

/** After this time without a word a session counts as done for now. */
const QUIET_MS = 10 * 60_000;

export interface SessionToRead {
  sessionId: string;
  harness: string | null;
}

interface QuietSession extends SessionToRead, LivenessColumns {
  /** A `LoggedTurn`; null in a row of an older version. */
  turn: string | null;
  /** Set while a run that is to go on with it has not begun. */
  sent: number | null;
  /** When its run last told of jobs in the background, or of their end. */
  jobsAt: string | null;
}

/** What a version has read of each session. */
const readsOf = (version: VersionKey): SqlPart =>
  version === DETAILED ? part`detailed_reads` : part`conclusions`;

/**
 * Sessions that have rested since an agent said something that a version has not read, the newest
 * first: those from since memory is on, and older ones once somebody asked for them. One whose agent
 * waits for an answer, for a long command or for its jobs does not rest: it goes on with it.
 */
export function sessionsToRead(
  context: RowContext,
  version: VersionKey,
  { since }: Pick<MemoryInUse, "since">,
  { harnesses, limit }: { harnesses?: string[]; limit: number },
): SessionToRead[] {
  const quiet = new Date(context.now - QUIET_MS).toISOString();
  const quietOnes = context.sql.each<QuietSession>`
    SELECT session_id AS sessionId, harness, native, ended, open_run, lease_until, live_until,
      row -> '$.turn' AS turn, row ->> '$.idle.sent' AS sent,
      state ->> '$.standing."quillmere.session.run_background".at' AS jobsAt
    FROM session_rows LEFT JOIN ${readsOf(version)} USING (session_id)
      LEFT JOIN liveness USING (session_id)
    WHERE listed = 1 AND through_git = 0 AND ${readFor(context)} AND ${IS_WORK}
      AND (sort_at > ${since} OR session_id IN (SELECT session_id FROM history_sessions))
      AND sort_at > coalesce(read_until, '') AND (ended = 1 OR sort_at < ${quiet})
      AND session_id NOT IN (SELECT session_id FROM asks WHERE ${IS_OPEN})
      AND (${harnesses ? 0 : 1}
        OR harness IN (SELECT value FROM json_each(${JSON.stringify(harnesses ?? [])})))
      AND state ->> '$.transcript.answer.id' > coalesce(basis_event_id, '')
    ORDER BY sort_at DESC`;
  const found: SessionToRead[] = [];
  for (const session of quietOnes) {
    if (found.length === limit) break;
    const { sessionId, harness } = session;
    if (!isAtWork(context, session, quiet)) found.push({ sessionId, harness });
  }
  return found;
}

/** How many those are, counted no further than `most`. */
export function countToRead(
  context: RowContext,
  version: VersionKey,
  used: Pick<MemoryInUse, "since">,
  most: number,
): { sessions: number; capped: boolean } {
  const found = sessionsToRead(context, version, used, { limit: most + 1 }).length;
  return { sessions: Math.min(found, most), capped: found > most };
}

function isAtWork({ activity, now }: RowContext, session: QuietSession, quiet: string): boolean {
  const { sessionId, turn, sent, jobsAt } = session;
  if (sent) return true;
  if (turn === null || !isLive(session, now)) return false;
  // The end of a job wakes its agent.
  if (jobsAt !== null && jobsAt >= quiet) return true;
  return neededAnswer(JSON.parse(turn), activity?.statusOf(sessionId)) !== "turn";
}

/** Sessions from before memory was on that a version has not read and nobody has asked for. */
export function earlierSessions(
  context: ReadContext,
  version: VersionKey,
  since: string,
  limit: number,
): string[] {
  const rows = context.sql.all<{ id: string }>`
    SELECT session_id AS id FROM session_rows LEFT JOIN ${readsOf(version)} USING (session_id)
    WHERE listed = 1 AND through_git = 0 AND ${readFor(context)} AND ${IS_WORK}
      AND sort_at <= ${since} AND basis_event_id IS NULL
      AND session_id NOT IN (SELECT session_id FROM history_sessions)
      AND state ->> '$.transcript.answer.id' IS NOT NULL
    ORDER BY sort_at DESC LIMIT ${limit}`;
  return rows.map(({ id }) => id);
}

/** How many sessions a version has read, and how many notes it keeps, as far as the caller may know. */
export function readCounts({ sql, caller }: ReadContext, version: VersionKey) {
  const reads = sql.get<{ read: number }>`
    SELECT count(*) AS read FROM ${readsOf(version)} JOIN session_rows USING (session_id)
    WHERE basis_event_id IS NOT NULL AND ${visibleTo(caller)}`;
  const failures = sql.get<{ failed: number }>`
    SELECT count(*) AS failed FROM failed_reads JOIN session_rows USING (session_id)
    WHERE version = ${version} AND ${visibleTo(caller)}`;
  return { read: reads?.read ?? 0, failed: failures?.failed ?? 0 };
}

/** A computer reads its own person's sessions; a hosted service those of everybody. */
function readFor({ workspace, caller }: ReadContext): SqlPart {
  return workspace.side === "hosted" ? visibleTo(caller) : part`starter_id = ${caller.principalId}`;
}
