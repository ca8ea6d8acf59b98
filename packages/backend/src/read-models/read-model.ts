import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/**
 * Tables that are folded from the log and can be thrown away. `fold` gets the events of one
 * transaction, in any order, each event once.
 */
export interface ReadModel {
  /**
   * Raise it when the rows come out differently: they are folded again beside the old ones, which
   * answer until the new ones are whole.
   */
  version: number;
  /** CREATE statements. After a change of them the rows are folded again as well. */
  tables: string;
  /** The models whose rows `fold` reads: it runs after theirs, and anew whenever they are folded anew. */
  reads?: readonly ReadModel[];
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
