import type { ReadContext } from "../read-context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { visibleTo } from "./access.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { matchOf } from "./search-index.ts";
import { IS_WORK, sessionRows } from "./session-rows.ts";

/** In characters. Each word of a person is kept once, and so nearly all of them. */
const MOST_SAID = 16_000;
const LONGEST_ANSWER = 4000;

/** A shorter beginning of a word is in every conversation: such a word must be there as it is. */
const SHORTEST_BEGINNING = 3;

/** The most telling ones, among which are enough that a reader may open. */
const MOST_RANKED = 1000;

/**
 * The words by which conversations are found: what people said, and the answer that ended the last
 * turn. The newest have the last rows.
 */
export const searchTexts: ReadModel = {
  version: 2,
  tables: `
    CREATE VIRTUAL TABLE search_texts USING fts5 (
      session_id UNINDEXED, title, said, answer, tokenize = "unicode61 remove_diacritics 2"
    );
    CREATE TABLE search_text_places (session_id TEXT PRIMARY KEY, place INTEGER NOT NULL) STRICT;
  `,
  reads: [sessionRows],
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) foldTexts(sql, sessionId, ofSession);
  },
};

/** Sessions whose title and texts hold all words together, the newest first. */
export function* sessionsTelling(sql: Sql, words: readonly string[]): Iterable<string> {
  if (words.length === 0) return;
  const sessions = sql.each<{ session_id: string }>`
    SELECT session_id FROM search_texts WHERE search_texts MATCH ${matchOf(words, SHORTEST_BEGINNING)}
    ORDER BY rowid DESC`;
  for (const { session_id } of sessions) yield session_id;
}

/** Conversations of agents that tell of any of the beginnings of words, the most telling first. */
export function sessionsOnAny(
  { sql, caller }: Pick<ReadContext, "sql" | "caller">,
  beginnings: readonly string[],
  limit: number,
): string[] {
  const match = beginnings.map((word) => `"${word}"*`).join(" OR ");
  const rows = sql.all<{ id: string }>`
    SELECT session_id AS id FROM (
        SELECT session_id, rank AS place FROM search_texts WHERE search_texts MATCH ${match}
        ORDER BY rank LIMIT ${MOST_RANKED}
      ) CROSS JOIN session_rows USING (session_id)
    WHERE listed = 1 AND ${IS_WORK} AND ${visibleTo(caller)}
    ORDER BY place LIMIT ${limit}`;
  return rows.map(({ id }) => id);
}

interface Texts {
  title: string;
  said: string;
  answer: string;
}

function foldTexts(sql: Sql, sessionId: string, events: readonly StoredEvent[]): void {
  const posted = events.filter((event) => event.type === "quillmere.session.message_posted");
  const said = events.flatMap(saidByPeople);
  const renamed = events.some(({ type }) => /\.session\.(?:created|titled|named)$/.test(type));
  if (posted.length === 0 && said.length === 0 && !renamed) return;
  const session = sql.get<{ title: string | null; tip: string | null; tip_id: string | null }>`
    SELECT row ->> '$.idle.displayTitle' AS title, state ->> '$.transcript.tip.value.kind' AS tip,
      state ->> '$.transcript.tip.id' AS tip_id
    FROM session_rows WHERE session_id = ${sessionId} AND root_id IS NULL`;
  if (!session) return;
  const known = textsOf(sql, sessionId);
  const ended = session.tip === "answer" && posted.find(({ id }) => id === session.tip_id);
  const texts = {
    title: (session.title ?? "").slice(0, 500),
    said: withWords(known?.said ?? "", said),
    answer: ended ? ended.payload.text.slice(0, LONGEST_ANSWER) : (known?.answer ?? ""),
  };
  const isNew =
    texts.title !== known?.title || texts.said !== known.said || texts.answer !== known.answer;
  if (isNew) save(sql, sessionId, Math.max(...events.map(({ arrival }) => arrival)), texts);
}

/** Their messages, and their answers to an agent's questions. */
function saidByPeople({ type, payload }: StoredEvent): string[] {
  if (type === "quillmere.session.permission_resolved") return Object.values(payload.answers ?? {});
  const isSaid = type === "quillmere.session.message_posted" && payload.role !== "assistant";
  return isSaid ? [payload.text] : [];
}

function withWords(said: string, texts: readonly string[]): string {
  if (texts.length === 0 || said.length >= MOST_SAID) return said;
  const words = new Set(said.split(" "));
  for (const text of texts) {
    const found = text
      .slice(0, MOST_SAID)
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu);
    for (const word of found ?? []) words.add(word);
  }
  return [...words].join(" ").trim().slice(0, MOST_SAID);
}

function textsOf(sql: Sql, sessionId: string): Texts | undefined {
  return sql.get`
    SELECT title, said, answer FROM search_text_places JOIN search_texts ON search_texts.rowid = place
    WHERE search_text_places.session_id = ${sessionId}`;
}

function save(sql: Sql, sessionId: string, place: number, { title, said, answer }: Texts): void {
  sql.run`
    DELETE FROM search_texts
    WHERE rowid = (SELECT place FROM search_text_places WHERE session_id = ${sessionId})`;
  sql.run`INSERT OR REPLACE INTO search_text_places VALUES (${sessionId}, ${place})`;
  sql.run`
    INSERT INTO search_texts (rowid, session_id, title, said, answer)
    VALUES (${place}, ${sessionId}, ${title}, ${said}, ${answer})`;
}
