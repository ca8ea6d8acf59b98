import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/**
 * What people and agents asked to remember. A forgotten statement stays out of every answer. What was
 * decided also stands in the conclusions of sessions.
 */
export const memories: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE memories (
      event_id TEXT PRIMARY KEY,
      session_id TEXT,
      statement TEXT NOT NULL,
      type TEXT NOT NULL
    ) STRICT;
    CREATE INDEX memories_by_session ON memories (session_id) WHERE session_id IS NOT NULL;
    CREATE TABLE forgotten_memories (event_id TEXT PRIMARY KEY) STRICT;
    CREATE VIEW decisions AS
      SELECT event_id, session_id, type, statement, 1 AS remembered FROM memories
      WHERE event_id NOT IN (SELECT event_id FROM forgotten_memories)
      UNION ALL
      SELECT value ->> '$.citations[0]', session_id, 'Decision', value ->> '$.text', 0
      FROM conclusions, json_each(distillate, '$.decisions');
  `,
  fold(sql, events) {
    for (const { type, payload, id } of events) {
      if (type === "quillmere.memory.remembered") {
        sql.run`
          INSERT INTO memories VALUES (${id}, ${payload.sessionId ?? null}, ${payload.statement},
            ${payload.type ?? "Fact"})`;
        if (payload.supersedes) forget(sql, payload.supersedes);
      } else if (type === "quillmere.memory.curated" && payload.action === "deprecated") {
        for (const cited of payload.anchor.citations) forget(sql, cited);
      }
    }
  },
};

export interface Remembered {
  statement: string;
  memoryType: string;
  citationEventId: string;
}

export function memoriesOf(sql: Sql, sessionId: string): Remembered[] {
  return sql.all<Remembered>`
    SELECT statement, type AS memoryType, event_id AS citationEventId FROM memories
    WHERE session_id = ${sessionId} AND event_id NOT IN (SELECT event_id FROM forgotten_memories)
    ORDER BY event_id`;
}

/** A statement that was not forgotten. */
export function memoryAt(sql: Sql, eventId: string): { session_id: string | null } | undefined {
  return sql.get<{ session_id: string | null }>`
    SELECT session_id FROM memories
    WHERE event_id = ${eventId} AND event_id NOT IN (SELECT event_id FROM forgotten_memories)`;
}

function forget(sql: Sql, eventId: string): void {
  sql.run`INSERT INTO forgotten_memories VALUES (${eventId}) ON CONFLICT DO NOTHING`;
}
