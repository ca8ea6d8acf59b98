import { foldEvents } from "../read-models/models.ts";
import { eventsOfSession, eventsOutsideSessions, type StoredEvent } from "./event-log.ts";
import { rebuildDone, rebuildTarget } from "./open-store.ts";
import type { Database } from "./sql.ts";

/** Events folded in one transaction; between two of them the writer takes other work. */
const SLICE = 500;

/**
 * Folds the whole log into emptied read models, slice by slice. What belongs to no session comes
 * first, then one session after the other, the newest first: lists are whole where people look.
 */
export function* rebuildModels(database: Database): Generator<void> {
  const { sql } = database;
  const until = rebuildTarget(sql);
  if (until === 0) return;
  yield* foldAll(database, until, (after) => eventsOutsideSessions(sql, { after, limit: SLICE }));
  const sessions = sql.all<{ session_id: string }>`
    SELECT session_id FROM events WHERE session_id IS NOT NULL AND arrival <= ${until}
    GROUP BY session_id ORDER BY max(arrival) DESC`;
  for (const { session_id: id } of sessions) {
    yield* foldAll(database, until, (after) => eventsOfSession(sql, id, { after, limit: SLICE }));
  }
  database.transaction(() => rebuildDone(sql));
}

function* foldAll(
  database: Database,
  until: number,
  readSlice: (after: number) => StoredEvent[],
): Generator<void> {
  let after = 0;
  while (after < until) {
    const slice = readSlice(after);
    const due = slice.filter(({ arrival }) => arrival <= until);
    if (due.length > 0) database.transaction(() => foldEvents(database.sql, due));
    if (due.length < SLICE) return;
    after = due.at(-1)?.arrival ?? until;
    yield;
  }
}
