import { isDeepStrictEqual } from "node:util";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { items } from "./items.ts";
import { memories } from "./memories.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import type { StoredRow } from "./session-row.ts";
import { sessionRows } from "./session-rows.ts";

type IndexedKind = "session" | "issue" | "decision";

/**
 * Common beginnings match nearly every row, which is slow to rank: the newest come first, and older
 * ones only for a reader who may open too few of those.
 */
const RANKED_TOGETHER = 300;
const MOST_RANKED = 10_000;

/** What is kept of a person's words in one session: each word once, and so all of nearly any. */
const MOST_SAID = 16_000;
const LONGEST_ANSWER = 4000;

/** Titles and texts of everything that can be found by its words. */
export const searchIndex: ReadModel = {
  version: 3,
  tables: `
    CREATE VIRTUAL TABLE search_index USING fts5 (
      kind UNINDEXED, object_id UNINDEXED, title, words, said, answer,
      tokenize = "unicode61 remove_diacritics 2", prefix = '2 3'
    );
    CREATE TABLE search_places (
      kind TEXT NOT NULL,
      object_id TEXT NOT NULL,
      place INTEGER NOT NULL,
      PRIMARY KEY (kind, object_id)
    ) STRICT;
  `,
  reads: [items, memories, sessionRows],
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) {
      const telling = ofSession.filter(tellsOfSession);
      if (telling.length > 0) indexSession(sql, sessionId, telling);
    }
    for (const event of events) {
      switch (event.type) {
        case "quillmere.item.created":
        case "quillmere.item.updated":
        case "quillmere.item.deleted":
          indexItem(sql, event.payload.itemId);
          break;
        case "quillmere.memory.remembered":
          indexMemory(sql, event.id);
          break;
        default:
      }
    }
  },
};

export interface IndexMatch {
  kind: IndexedKind;
  object_id: string;
  title: string;
  /** Greater is better. */
  score: number;
}

/**
 * What holds all words, the best of the newest first; the last word counts as a beginning. Texts of
 * conversations hold nearly any word, so titles are asked for apart: an old one is found beside many
 * newer texts.
 */
export function* searchMatches(
  sql: Sql,
  words: readonly string[],
  within: "titles" | "texts",
): Iterable<IndexMatch> {
  if (words.length === 0) return;
  const terms = words.map((word) => `"${word.replaceAll('"', '""')}"`);
  const columns = within === "titles" ? "title words" : "title words said answer";
  const query = `{${columns}} : (${terms.join(" ")}*)`;
  let newest = Number.MAX_SAFE_INTEGER;
  for (let ranked = 0; newest > 0 && ranked < MOST_RANKED; ranked += RANKED_TOGETHER) {
    const next = sql.get<{ place: number }>`
      SELECT rowid AS place FROM search_index
      WHERE search_index MATCH ${query} AND rowid <= ${newest}
      ORDER BY rowid DESC LIMIT 1 OFFSET ${RANKED_TOGETHER}`;
    const oldest = next?.place ?? 0;
    yield* rankedMatches(sql, query, oldest, newest);
    newest = oldest;
  }
}

function* rankedMatches(
  sql: Sql,
  query: string,
  after: number,
  upTo: number,
): Iterable<IndexMatch> {
  const ranked = sql.each<{ place: number; score: number }>`
    SELECT rowid AS place, -bm25(search_index, 0, 0, 10, 2, 1, 1) AS score FROM search_index
    WHERE search_index MATCH ${query} AND rowid > ${after} AND rowid <= ${upTo}
    ORDER BY score DESC`;
  for (const { place, score } of ranked) {
    const found = sql.get<Omit<IndexMatch, "score">>`
      SELECT kind, object_id, title FROM search_index WHERE rowid = ${place}`;
    if (found) yield { ...found, score };
  }
}

/** Gives its session other words to be found by. */
function tellsOfSession(event: StoredEvent): boolean {
  switch (event.type) {
    case "quillmere.session.created":
    case "quillmere.session.titled":
    case "quillmere.session.named":
      return true;
    case "quillmere.session.message_posted":
      return event.payload.text.trim() !== "";
    default:
      return false;
  }
}

/**
 * A session is found by its titles, by what people said in it, and by the agent's last answer. A
 * subagent's is no find of its own: it shows inside its parent.
 */
function indexSession(sql: Sql, sessionId: string, events: readonly StoredEvent[]): void {
  const found = sql.get<{ row: string; answer_id: string | null; root_id: string | null }>`
    SELECT row, state ->> '$.transcript.answer.id' AS answer_id, root_id
    FROM session_rows WHERE session_id = ${sessionId}`;
  if (!found) return;
  if (found.root_id) {
    save(sql, "session", sessionId, { title: "", words: "" });
    return;
  }
  const { idle }: StoredRow = JSON.parse(found.row);
  const { title, goal } = idle.attributes;
  let { said = "", answer = "" } = textsOf(sql, "session", sessionId) ?? {};
  for (const { type, payload, id } of events) {
    if (type !== "quillmere.session.message_posted") continue;
    if (payload.role !== "assistant") said = withWords(said, payload.text);
    else if (id === found.answer_id) answer = payload.text.slice(0, LONGEST_ANSWER);
  }
  const words = [title, goal, idle.repo, idle.outcome].filter(Boolean).join(" ");
  save(sql, "session", sessionId, { title: idle.displayTitle ?? "", words, said, answer });
}

function withWords(known: string, text: string): string {
  if (known.length >= MOST_SAID) return known;
  const words =
    text
      .slice(0, MOST_SAID)
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return [...new Set([...known.split(" "), ...words])].join(" ").trim().slice(0, MOST_SAID);
}

function indexItem(sql: Sql, itemId: string): void {
  const item = sql.get<{ ref: string | null; title: string | null }>`
    SELECT ref, title FROM items WHERE item_id = ${itemId} AND deleted = 0`;
  save(sql, "issue", itemId, { title: item?.title ?? "", words: item?.ref ?? "" });
}

function indexMemory(sql: Sql, eventId: string): void {
  const memory = sql.get<{ statement: string }>`
    SELECT statement FROM memories WHERE event_id = ${eventId}`;
  save(sql, "decision", eventId, { title: memory?.statement ?? "", words: "" });
}

interface Texts {
  title: string;
  words: string;
  said?: string;
  answer?: string;
}

function textsOf(
  sql: Sql,
  kind: IndexedKind,
  id: string,
): (Required<Texts> & { place: number }) | undefined {
  return sql.get`
    SELECT place, title, words, said, answer
    FROM search_places JOIN search_index ON search_index.rowid = place
    WHERE search_places.kind = ${kind} AND search_places.object_id = ${id}`;
}

/** What was found by older words is found by them no more. */
function save(sql: Sql, kind: IndexedKind, id: string, texts: Texts): void {
  const [title, words] = [texts.title.slice(0, 500), texts.words.slice(0, 500)];
  const { said = "", answer = "" } = texts;
  const known = textsOf(sql, kind, id);
  if (known) {
    const had = [known.title, known.words, known.said, known.answer];
    if (isDeepStrictEqual(had, [title, words, said, answer])) return;
    sql.run`DELETE FROM search_index WHERE rowid = ${known.place}`;
    sql.run`DELETE FROM search_places WHERE kind = ${kind} AND object_id = ${id}`;
  }
  if (!title && !said && !answer) return;
  // RETURNING knows no row numbers of a text index.
  const { lastInsertRowid } = sql.run`
    INSERT INTO search_index (kind, object_id, title, words, said, answer)
    VALUES (${kind}, ${id}, ${title}, ${words}, ${said}, ${answer})`;
  sql.run`INSERT INTO search_places VALUES (${kind}, ${id}, ${lastInsertRowid})`;
}
