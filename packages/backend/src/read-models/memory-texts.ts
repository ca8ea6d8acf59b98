import { SHORTEST_STEM } from "@quillmere/schema/relevance.ts";
import type { Sql } from "../store/sql.ts";
import { indexed, matching } from "./index-words.ts";
import type { ReadModel } from "./read-model.ts";

/** The words of what was remembered, and of what was noted from sessions. */
export const memoryTexts: ReadModel = {
  version: 1,
  tables: `
    CREATE VIRTUAL TABLE memory_texts USING fts5 (
      memory_id UNINDEXED, statement, tokenize = "unicode61 remove_diacritics 2"
    );
    CREATE TABLE note_text_places (place INTEGER PRIMARY KEY, session_id TEXT NOT NULL) STRICT;
    CREATE INDEX note_text_places_by_session ON note_text_places (session_id);
  `,
  fold(sql, events) {
    for (const { type, payload, id } of events) {
      if (type === "quillmere.session.created") saveNoteTexts(sql, payload.sessionId);
      else if (type === "quillmere.memory.remembered") save(sql, id, payload.statement);
    }
  },
};

/** To be called whenever the notes of a session have changed. */
export function saveNoteTexts(sql: Sql, sessionId: string): void {
  sql.run`
    DELETE FROM memory_texts
    WHERE rowid IN (SELECT place FROM note_text_places WHERE session_id = ${sessionId})`;
  sql.run`DELETE FROM note_text_places WHERE session_id = ${sessionId}`;
  const notes = sql.all<{ note_id: string; statement: string }>`
    SELECT note_id, statement FROM memory_notes WHERE session_id = ${sessionId}`;
  for (const { note_id, statement } of notes) {
    const place = save(sql, note_id, statement);
    sql.run`INSERT INTO note_text_places VALUES (${place}, ${sessionId})`;
  }
}

/** The ids of memories and notes that may tell of a question's words, the most telling first. */
export function memoriesTelling(sql: Sql, asked: readonly string[], limit: number): string[] {
  const any = asked.map((word) =>
    matching(word.slice(0, SHORTEST_STEM), word.length >= SHORTEST_STEM),
  );
  const rows = sql.all<{ memory_id: string }>`
    SELECT memory_id FROM memory_texts WHERE memory_texts MATCH ${any.join(" OR ")}
    ORDER BY rank LIMIT ${limit}`;
  return rows.map(({ memory_id }) => memory_id);
}

function save(sql: Sql, memoryId: string, statement: string): number {
  return sql.run`
    INSERT INTO memory_texts (memory_id, statement) VALUES (${memoryId}, ${indexed(statement)})`
    .lastInsertRowid;
}
