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
    CREATE TABLE shareable_marks (
      memory_id TEXT PRIMARY KEY,
      shareable INTEGER NOT NULL,
      marked_at TEXT NOT NULL,
      event_id TEXT NOT NULL
    ) STRICT;
    CREATE VIEW decisions AS
      SELECT event_id, session_id, type, statement, 1 AS remembered FROM memories
      WHERE event_id NOT IN (SELECT event_id FROM forgotten_memories)
      UNION ALL
      SELECT value ->> '$.citations[0]', session_id, 'Decision', value ->> '$.text', 0
      FROM conclusions, json_each(distillate, '$.decisions');
  `,
  fold(sql, events) {
    for (const { type, payload, id, occurredAt } of events) {
      if (type === "quillmere.memory.remembered") {
        sql.run`
          INSERT INTO memories VALUES (${id}, ${payload.sessionId ?? null}, ${payload.statement},
            ${payload.type ?? "Fact"})`;
        if (payload.supersedes) forget(sql, payload.supersedes);
      } else if (type === "quillmere.memory.curated" && payload.action === "deprecated") {
        for (const cited of payload.anchor.citations) forget(sql, cited);
      } else if (type === "quillmere.memory.shareable_set") {
        const { memoryId, shareable } = payload;
        sql.run`
          INSERT INTO shareable_marks VALUES (${memoryId}, ${shareable ? 1 : 0}, ${occurredAt}, ${id})
          ON CONFLICT DO UPDATE SET shareable = excluded.shareable, marked_at = excluded.marked_at,
            event_id = excluded.event_id
          WHERE (excluded.marked_at, excluded.event_id) > (marked_at, event_id)`;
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

/** All that were not forgotten, the newest first. */
export function standingMemories(sql: Sql) {
  return sql.each<{ id: string; sessionId: string | null; type: string; statement: string }>`
    SELECT event_id AS id, session_id AS sessionId, type, statement FROM memories
    WHERE event_id NOT IN (SELECT event_id FROM forgotten_memories) ORDER BY event_id DESC`;
}

/** A statement that was not forgotten. */
export function memoryAt(sql: Sql, eventId: string): { session_id: string | null } | undefined {
  return sql.get<{ session_id: string | null }>`
    SELECT session_id FROM memories
    WHERE event_id = ${eventId} AND event_id NOT IN (SELECT event_id FROM forgotten_memories)`;
}

/** Whether people may be told of a memory elsewhere, as its person marked it last. */
export function isShareable(sql: Sql, memoryId: string): boolean {
  return (
    sql.get`SELECT 1 FROM shareable_marks WHERE memory_id = ${memoryId} AND shareable = 1` !==
    undefined
  );
}

function forget(sql: Sql, eventId: string): void {
  sql.run`INSERT INTO forgotten_memories VALUES (${eventId}) ON CONFLICT DO NOTHING`;
}
