import { forgottenIn } from "../memory/forgotten.ts";
import type { Sql } from "../store/sql.ts";
import { conclusionOf } from "./conclusions.ts";
import { memories } from "./memories.ts";
import type { ReadModel } from "./read-model.ts";
import { sessionRows } from "./session-rows.ts";
import { ISSUE_REF } from "./transcript-facts.ts";

/**
 * What was recorded about work: what people and agents remembered, with the issues that it names, and
 * what the conclusions of sessions call decided. `top_id` is the session, or the one on top of a
 * subagent's. What was forgotten is gone from here, also where a conclusion repeats it.
 */
export const decisions: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE recorded_decisions (
      event_id TEXT NOT NULL,
      session_id TEXT,
      top_id TEXT,
      type TEXT NOT NULL,
      statement TEXT NOT NULL,
      remembered INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX decisions_by_event ON recorded_decisions (event_id);
    CREATE INDEX decisions_by_session ON recorded_decisions (session_id);
    CREATE INDEX decisions_by_top ON recorded_decisions (top_id, type, remembered, event_id);
    CREATE TABLE decision_refs (
      event_id TEXT NOT NULL,
      ref TEXT NOT NULL,
      PRIMARY KEY (event_id, ref)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX decision_refs_by_ref ON decision_refs (ref);
  `,
  reads: [memories, sessionRows],
  fold(sql, events) {
    const forgotten: string[] = [];
    for (const { type, payload, id } of events) {
      if (type === "quillmere.session.created") saveSession(sql, payload.sessionId);
      else if (type === "quillmere.memory.remembered") {
        saveRemembered(sql, id);
        forgotten.push(id, payload.supersedes ?? id);
      } else if (type === "quillmere.memory.curated" && payload.action === "deprecated") {
        forgotten.push(...payload.anchor.citations);
      }
    }
    if (forgotten.length > 0) dropForgotten(sql, forgotten);
  },
};

/** Puts what a session's conclusion calls decided in the place of what an earlier one did. */
export function saveDecided(sql: Sql, sessionId: string): void {
  sql.run`DELETE FROM recorded_decisions WHERE session_id = ${sessionId} AND remembered = 0`;
  const { distillate } = conclusionOf(sql, sessionId);
  if (distillate?.status !== "ok" || distillate.decisions.length === 0) return;
  const isForgotten = forgottenIn(sql);
  for (const { text, citations } of distillate.decisions) {
    if (isForgotten(text)) continue;
    sql.run`
      INSERT INTO recorded_decisions
      VALUES (${citations[0] ?? ""}, ${sessionId}, ${topOf(sql, sessionId)}, 'Decision', ${text}, 0)`;
  }
}

/** A session may become known after what was remembered in it. */
function saveSession(sql: Sql, sessionId: string): void {
  sql.run`
    UPDATE recorded_decisions SET top_id = ${topOf(sql, sessionId)} WHERE session_id = ${sessionId}`;
  saveDecided(sql, sessionId);
}

function topOf(sql: Sql, sessionId: string): string {
  const row = sql.get<{ root_id: string | null }>`
    SELECT root_id FROM session_rows WHERE session_id = ${sessionId}`;
  return row?.root_id ?? sessionId;
}

function saveRemembered(sql: Sql, eventId: string): void {
  const memory = sql.get<{ session_id: string | null; type: string; statement: string }>`
    SELECT session_id, type, statement FROM memories WHERE event_id = ${eventId}`;
  if (!memory) return;
  const { session_id: sessionId, type, statement } = memory;
  sql.run`
    INSERT INTO recorded_decisions
    VALUES (${eventId}, ${sessionId}, ${sessionId && topOf(sql, sessionId)}, ${type}, ${statement}, 1)`;
  for (const ref of new Set(statement.match(ISSUE_REF))) {
    sql.run`INSERT INTO decision_refs VALUES (${eventId}, ${ref})`;
  }
}

/** Drops those of some memories that were forgotten, and whatever repeats them. */
function dropForgotten(sql: Sql, memoryIds: readonly string[]): void {
  const forgotten = sql.all<{ event_id: string }>`
    SELECT event_id FROM forgotten_memories JOIN memories USING (event_id)
    WHERE event_id IN (SELECT value FROM json_each(${JSON.stringify(memoryIds)}))`;
  if (forgotten.length === 0) return;
  for (const { event_id } of forgotten) {
    sql.run`DELETE FROM recorded_decisions WHERE event_id = ${event_id} AND remembered = 1`;
    sql.run`DELETE FROM decision_refs WHERE event_id = ${event_id}`;
  }
  const isForgotten = forgottenIn(sql);
  const decided = sql.all<{ place: number; statement: string }>`
    SELECT rowid AS place, statement FROM recorded_decisions WHERE remembered = 0`;
  for (const { place, statement } of decided) {
    if (isForgotten(statement)) sql.run`DELETE FROM recorded_decisions WHERE rowid = ${place}`;
  }
}
