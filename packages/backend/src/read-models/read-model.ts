import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/**
 * Tables that are folded from the log and can be thrown away. `fold` gets the events of one
 * transaction, in any order, each event once.
 */
export interface ReadModel {
  /** Raise it when the tables or the meaning of their rows change: the log is folded again. */
  version: number;
  /** CREATE TABLE and CREATE INDEX statements. */
  tables: string;
  fold(sql: Sql, events: readonly StoredEvent[]): void;
}

/** The events of each session, in the order given. */
export function bySession(events: readonly StoredEvent[]): Map<string, StoredEvent[]> {
  const sessions = new Map<string, StoredEvent[]>();
  for (const event of events) {
    if (event.sessionId === undefined) continue;
    const known = sessions.get(event.sessionId);
    if (known) known.push(event);
    else sessions.set(event.sessionId, [event]);
  }
  return sessions;
}
