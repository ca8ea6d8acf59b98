import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** People who were let into a session. The latest word on each of them stands. */
export const sessionReaders: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE session_readers (
      session_id TEXT NOT NULL,
      principal_id TEXT NOT NULL,
      granted INTEGER NOT NULL,
      changed_by TEXT NOT NULL,
      changed_at TEXT NOT NULL,
      event_id TEXT NOT NULL,
      PRIMARY KEY (session_id, principal_id)
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      if (event.type === "quillmere.session.access_granted") {
        saveWord(sql, event, event.payload, 1);
      } else if (event.type === "quillmere.session.access_revoked") {
        saveWord(sql, event, event.payload, 0);
      }
    }
  },
};

export interface GrantedReader {
  principal_id: string;
  changed_by: string;
  changed_at: string;
}

export function grantedReaders(sql: Sql, sessionId: string): GrantedReader[] {
  return sql.all<GrantedReader>`
    SELECT principal_id, changed_by, changed_at FROM session_readers
    WHERE session_id = ${sessionId} AND granted = 1 ORDER BY changed_at, principal_id`;
}

function saveWord(
  sql: Sql,
  { id, actor, occurredAt }: StoredEvent,
  { sessionId, principalId }: { sessionId: string; principalId: string },
  granted: 0 | 1,
): void {
  sql.run`
    INSERT INTO session_readers
    VALUES (${sessionId}, ${principalId}, ${granted}, ${actor.id}, ${occurredAt}, ${id})
    ON CONFLICT DO UPDATE SET granted = excluded.granted, changed_by = excluded.changed_by,
      changed_at = excluded.changed_at, event_id = excluded.event_id
    WHERE (excluded.changed_at, excluded.event_id) > (changed_at, event_id)`;
}
