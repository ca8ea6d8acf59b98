import type { WriteContext } from "../context.ts";
import { noteGone } from "../read-models/liveness.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { appendAct } from "../store/acts.ts";
import type { Sql } from "../store/sql.ts";

/** A machine that is quiet for this long sleeps, or has lost its way to us. */
const SILENT_AFTER_MS = 5 * 60_000;

/** Whether there is something to note: a look that wakes no thread and writes nothing. */
export function hasFallenSilent(sql: Sql, now: number): boolean {
  const silent = sql.get`
    SELECT 1 FROM liveness WHERE live_until > 0 AND live_until < ${now - SILENT_AFTER_MS}`;
  return silent !== undefined;
}

/**
 * Notes that captured sessions are not heard from any more. That is no ending in the eyes of
 * people: a laptop may sleep with the session open. The next sign of life takes it back.
 */
export function noteSilence(context: WriteContext): number {
  const { sql, now } = context;
  const silent = sql.all<{ session_id: string; heard_at: string; native: number; ended: number }>`
    SELECT session_id, heard_at, native, ended FROM liveness JOIN session_rows USING (session_id)
    WHERE live_until > 0 AND live_until < ${now - SILENT_AFTER_MS}`;
  for (const { session_id: sessionId, heard_at: lastHeardAt, native, ended } of silent) {
    noteGone(sql, sessionId);
    const starterId = foldedSession(sql, sessionId)?.created?.starterId;
    if (native || ended || !starterId) continue;
    const caller = { principalId: starterId, name: null, isAdmin: false };
    appendAct(
      { ...context, caller },
      "quillmere.session.ended",
      { sessionId, reason: "stopped_reporting", observed: { lastHeardAt, by: "sweep" } },
      { at: lastHeardAt, key: `${sessionId}:${lastHeardAt}:ended` },
    );
  }
  return silent.length;
}
