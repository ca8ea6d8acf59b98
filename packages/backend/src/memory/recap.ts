import type { Recap } from "@quillmere/schema/procedures/memory.ts";
import type { ReadContext } from "../read-context.ts";
import { namesIn } from "../read-models/names.ts";
import { IS_WORK } from "../read-models/session-rows.ts";
import { part } from "../store/sql.ts";

/** Finds the rows of sessions for which somebody asked for a run, and none has begun. */
const ONLY_ASKED_FOR = part`(row ->> '$.idle.neverStarted'
  OR (row ->> '$.idle.sent' IS NOT NULL AND row ->> '$.idle.runsOn' IS NULL))`;

/** The caller's week: what memory did for their agents, and how many of their sessions ran. */
export function weekRecap(context: ReadContext): Recap {
  const { sql, caller, now } = context;
  const since = mondayBefore(now);
  const me = [caller.principalId, ...(caller.formerIds ?? [])];
  const mine = JSON.stringify(me);
  const uses = sql.all<{ session_id: string; from_id: string | null }>`
    SELECT session_id, from_id FROM memory_uses
    WHERE reader_id IN (SELECT value FROM json_each(${mine})) AND used_at >= ${since}`;
  const givers = uses.flatMap(({ from_id: id }) => (id === null || me.includes(id) ? [] : [id]));
  const names = namesIn(context);
  const teammates = [...new Set(givers)].flatMap((id) => names.get(id) ?? []).sort();
  const saved = sql.get<{ sessions: number }>`
    SELECT count(*) AS sessions FROM listed_sessions
    WHERE sort_at >= ${since} AND row ->> '$.idle.startedAt' >= ${since}
      AND starter_id IN (SELECT value FROM json_each(${mine})) AND ${IS_WORK}
      AND NOT ${ONLY_ASKED_FOR}`;
  return {
    memoriesUsed: uses.length,
    sessionsHelped: new Set(uses.map((use) => use.session_id)).size,
    fromTeammates: givers.length,
    teammates: teammates.map((name) => ({ name })),
    sessionsSaved: saved?.sessions ?? 0,
  };
}

/** The first moment of the week, by the clock of this computer. */
function mondayBefore(now: number): string {
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  day.setDate(day.getDate() - ((day.getDay() + 6) % 7));
  return day.toISOString();
}
