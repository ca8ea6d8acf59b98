import { isDeepStrictEqual } from "node:util";
import { wordsOf } from "@quillmere/schema/memory-claims.ts";
import type { ReadContext } from "../read-context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { visibleTo } from "./access.ts";
import { editedBy, edits } from "./edits.ts";
import { asWritten, indexed, matching } from "./index-words.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { matchOf } from "./search-index.ts";
import { IS_WORK, sessionRows } from "./session-rows.ts";

/** In characters. Each word is kept once, and so nearly all of them. */
const MOST_WORDS = 16_000;
const LONGEST_ANSWER = 4000;

/** A shorter beginning of a word is in every conversation: such a word must be there as it is. */
const SHORTEST_BEGINNING = 3;

/** The most telling ones, among which are enough that a reader may open. */
const MOST_RANKED = 1000;

/**
 * The words by which conversations are found: what people said, the answers that ended a turn, and the
 * names of the files that changed. The newest have the last rows.
 */
export const searchTexts: ReadModel = {
  version: 3,
  tables: `
    CREATE VIRTUAL TABLE search_texts USING fts5 (
      session_id UNINDEXED, title, said, answered, answer, files,
      tokenize = "unicode61 remove_diacritics 2"
    );
    CREATE TABLE search_text_places (session_id TEXT PRIMARY KEY, place INTEGER NOT NULL) STRICT;
  `,
  reads: [edits, sessionRows],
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
  const match = beginnings.map((word) => matching(word, true)).join(" OR ");
  const rows = sql.all<{ id: string }>`
    SELECT session_id AS id FROM (
        SELECT session_id, rank AS place FROM search_texts WHERE search_texts MATCH ${match}
        ORDER BY rank LIMIT ${MOST_RANKED}
      ) CROSS JOIN session_rows USING (session_id)
    WHERE listed = 1 AND ${IS_WORK} AND ${visibleTo(caller)}
    ORDER BY place LIMIT ${limit}`;
  return rows.map(({ id }) => id);
}

/** What one conversation is found by. Words stand once, but for those of the newest answer. */
interface Texts {
  title: string;
  /** By people. */
  said: string;
  /** By the agent, as the last of each turn. */
  answered: string;
  answer: string;
  /** The names of files that changed. */
  files: string;
}

const NONE: Texts = { title: "", said: "", answered: "", answer: "", files: "" };

function foldTexts(sql: Sql, sessionId: string, events: readonly StoredEvent[]): void {
  const said = events.flatMap(saidByPeople);
  const files = events.flatMap((event) => filesChangedBy(sql, event));
  const isTold = events.some(({ type }) =>
    /\.session\.(?:created|titled|named|message_posted)$/.test(type),
  );
  if (!isTold && said.length + files.length === 0) return;
  const session = sql.get<{ title: string | null; tip: string | null }>`
    SELECT row ->> '$.idle.displayTitle' AS title, state ->> '$.transcript.tip.value.kind' AS tip
    FROM session_rows WHERE session_id = ${sessionId} AND root_id IS NULL`;
  if (!session) return;
  const known = textsOf(sql, sessionId);
  const before = known ?? NONE;
  const { ended, last } = answersIn(events, before.answer);
  const texts = {
    title: (session.title ?? "").slice(0, 500),
    said: withWords(before.said, said),
    answered: withWords(before.answered, ended),
    answer: session.tip === "answer" ? last : before.answer,
    files: withWords(before.files, files),
  };
  if (isDeepStrictEqual(texts, known)) return;
  save(sql, sessionId, Math.max(...events.map(({ arrival }) => arrival)), texts);
}

/** What the agent said last before a person spoke again, and what it said last of all. */
function answersIn(events: readonly StoredEvent[], before: string) {
  const ended: string[] = [];
  let last = before;
  for (const { type, payload } of events.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
    if (type !== "quillmere.session.message_posted" || !payload.text.trim()) continue;
    if (payload.role !== "assistant") ended.push(last);
    else last = payload.text.slice(0, LONGEST_ANSWER);
  }
  return { ended, last };
}

/** Their messages, and their answers to an agent's questions. */
function saidByPeople({ type, payload }: StoredEvent): string[] {
  if (type === "quillmere.session.permission_resolved") return Object.values(payload.answers ?? {});
  const isSaid = type === "quillmere.session.message_posted" && payload.role !== "assistant";
  return isSaid ? [payload.text] : [];
}

function filesChangedBy(sql: Sql, { type, payload }: StoredEvent): string[] {
  if (type === "quillmere.session.files_changed") {
    const isOwn = payload.span !== "between_turns";
    return isOwn ? payload.files.map(({ path }) => fileName(path)) : [];
  }
  if (type !== "quillmere.session.message_posted") return [];
  return (payload.blocks ?? []).flatMap((block) =>
    block.kind === "tool_use"
      ? editedBy(sql, payload.sessionId, block.toolUseId).map(fileName)
      : [],
  );
}

function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? "";
}

function withWords(known: string, texts: readonly string[]): string {
  if (texts.length === 0 || known.length >= MOST_WORDS) return known;
  const words = new Set(known.split(" "));
  for (const text of texts) {
    for (const word of wordsOf(text.slice(0, MOST_WORDS)).split(" ")) words.add(word);
  }
  return [...words].join(" ").trim().slice(0, MOST_WORDS);
}

function textsOf(sql: Sql, sessionId: string): Texts | undefined {
  const texts = sql.get<Texts>`
    SELECT title, said, answered, answer, files
    FROM search_text_places JOIN search_texts ON search_texts.rowid = place
    WHERE search_text_places.session_id = ${sessionId}`;
  return (
    texts && {
      title: asWritten(texts.title),
      said: asWritten(texts.said),
      answered: asWritten(texts.answered),
      answer: asWritten(texts.answer),
      files: asWritten(texts.files),
    }
  );
}

function save(sql: Sql, sessionId: string, place: number, texts: Texts): void {
  const { title, said, answered, answer, files } = texts;
  sql.run`
    DELETE FROM search_texts
    WHERE rowid = (SELECT place FROM search_text_places WHERE session_id = ${sessionId})`;
  sql.run`INSERT OR REPLACE INTO search_text_places VALUES (${sessionId}, ${place})`;
  sql.run`
    INSERT INTO search_texts (rowid, session_id, title, said, answered, answer, files)
    VALUES (${place}, ${sessionId}, ${indexed(title)}, ${indexed(said)}, ${indexed(answered)},
      ${indexed(answer)}, ${indexed(files)})`;
}
