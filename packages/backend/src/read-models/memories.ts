import { part, type Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** What people and agents asked to remember. A forgotten statement stays out of every answer. */
export const memories: ReadModel = {
  version: 2,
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

/** All that were not forgotten, or those of some ids, the newest first. */
export function standingMemories(sql: Sql, ids?: readonly string[]) {
  const which = ids
    ? part`event_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`
    : part`TRUE`;
  return sql.each<{ id: string; sessionId: string | null; type: string; statement: string }>`
    SELECT event_id AS id, session_id AS sessionId, type, statement FROM memories
    WHERE event_id NOT IN (SELECT event_id FROM forgotten_memories) AND ${which}
    ORDER BY event_id DESC`;
}

/** A statement that was not forgotten. */
export function memoryAt(sql: Sql, eventId: string): { session_id: string | null } | undefined {
  return sql.get<{ session_id: string | null }>`
    SELECT session_id FROM memories
    WHERE event_id = ${eventId} AND event_id NOT IN (SELECT event_id FROM forgotten_memories)`;
}

/** What people may be told of elsewhere, as its person marked it last. */
export function shareableIds(sql: Sql): string[] {
  return sql.all<{ memory_id: string }>`
    SELECT memory_id FROM shareable_marks WHERE shareable = 1`.map(({ memory_id }) => memory_id);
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
