import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { asWritten, indexed, matching } from "./index-words.ts";
import { itemOfTicket, items } from "./items.ts";
import { memories } from "./memories.ts";
import type { ReadModel } from "./read-model.ts";
import type { StoredRow } from "./session-row.ts";
import { sessionRows } from "./session-rows.ts";

type IndexedKind = "session" | "issue" | "decision";

interface Indexed {
  kind: IndexedKind;
  id: string;
}

/**
 * Common beginnings match nearly every row, which is slow to rank: the newest come first, and older
 * ones only for a reader who may open too few of those.
 */
const RANKED_TOGETHER = 300;
const MOST_RANKED = 10_000;

/** Titles and a few words of everything that can be found by them. The newest have the last rows. */
export const searchIndex: ReadModel = {
  version: 6,
  tables: `
    CREATE VIRTUAL TABLE search_index USING fts5 (
      kind UNINDEXED, object_id UNINDEXED, title, words,
      tokenize = "unicode61 remove_diacritics 2", prefix = '1 2 3'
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
    // Several events tell of a new session, and writing its words costs more than all else of them.
    const renamed = new Map<string, Indexed & { arrival: number }>();
    for (const event of events) {
      const found = renamedBy(sql, event);
      if (found) renamed.set(`${found.kind} ${found.id}`, { ...found, arrival: event.arrival });
    }
    for (const { kind, id, arrival } of renamed.values()) INDEXED_BY[kind](sql, id, arrival);
  },
};

export interface IndexMatch {
  kind: IndexedKind;
  object_id: string;
  title: string;
  /** Greater is better. */
  score: number;
}

/** All words must be there. The last counts as a beginning, unless it is shorter than that. */
export function matchOf(words: readonly string[], shortestBeginning = 1): string {
  const last = words.length - 1;
  return words
    .map((word, place) => matching(word, place === last && word.length >= shortestBeginning))
    .join(" ");
}

/** What holds all words, the best of the newest first. */
export function* searchMatches(sql: Sql, words: readonly string[]): Iterable<IndexMatch> {
  if (words.length === 0) return;
  const match = matchOf(words);
  let oldest = Number.MAX_SAFE_INTEGER;
  for (let ranked = 0; ranked < MOST_RANKED; ranked += RANKED_TOGETHER) {
    const newest = sql.each<IndexMatch & { place: number }>`
      SELECT * FROM (
        SELECT rowid AS place, kind, object_id, title, -bm25(search_index, 0, 0, 5, 1) AS score
        FROM search_index WHERE search_index MATCH ${match} AND rowid < ${oldest}
        ORDER BY rowid DESC LIMIT ${RANKED_TOGETHER}
      ) ORDER BY score DESC`;
    let found = 0;
    for (const one of newest) {
      yield { ...one, title: asWritten(one.title) };
      found += 1;
      oldest = Math.min(oldest, one.place);
    }
    if (found < RANKED_TOGETHER) return;
  }
}

/** The object whose title or words an event changes. Most events of a session leave its title alone. */
function renamedBy(sql: Sql, event: StoredEvent): Indexed | undefined {
  switch (event.type) {
    case "quillmere.session.created":
    case "quillmere.session.titled":
    case "quillmere.session.named":
    case "quillmere.session.repository_observed":
      return { kind: "session", id: event.payload.sessionId };
    case "quillmere.item.created":
    case "quillmere.item.updated":
    case "quillmere.item.deleted":
      return { kind: "issue", id: event.payload.itemId };
    case "quillmere.tracker.issue_synced": {
      const { provider, externalId } = event.payload;
      const itemId = itemOfTicket(sql, provider, externalId);
      return itemId ? { kind: "issue", id: itemId } : undefined;
    }
    case "quillmere.memory.remembered":
      return { kind: "decision", id: event.id };
    default:
      return undefined;
  }
}

const INDEXED_BY = { session: indexSession, issue: indexItem, decision: indexMemory };

/** A subagent's session is no find of its own: it shows inside its parent. */
function indexSession(sql: Sql, sessionId: string, arrival: number): void {
  const found = sql.get<{ row: string }>`
    SELECT row FROM session_rows WHERE session_id = ${sessionId} AND root_id IS NULL`;
  if (!found) return;
  const { idle }: StoredRow = JSON.parse(found.row);
  const { title, goal } = idle.attributes;
  const words = [title, goal, idle.repo, idle.outcome].filter(Boolean).join(" ");
  indexWords(sql, {
    kind: "session",
    id: sessionId,
    place: arrival,
    title: idle.displayTitle,
    words,
  });
}

function indexItem(sql: Sql, itemId: string, arrival: number): void {
  const item = sql.get<{ ref: string | null; title: string | null }>`
    SELECT ref, title FROM items WHERE item_id = ${itemId} AND deleted = 0`;
  const { title, ref } = item ?? {};
  indexWords(sql, { kind: "issue", id: itemId, place: arrival, title, words: ref });
}

function indexMemory(sql: Sql, eventId: string, arrival: number): void {
  const memory = sql.get<{ statement: string }>`
    SELECT statement FROM memories WHERE event_id = ${eventId}`;
  indexWords(sql, { kind: "decision", id: eventId, place: arrival, title: memory?.statement });
}

interface IndexedObject {
  kind: IndexedKind;
  id: string;
  place: number;
  /** An object without a title is not found. */
  title?: string | null;
  words?: string | null;
}

/** Puts an object's words into the index, in place of its earlier ones. */
function indexWords(sql: Sql, { kind, id, place, title, words }: IndexedObject): void {
  const known = sql.get<{ place: number }>`
    SELECT place FROM search_places WHERE kind = ${kind} AND object_id = ${id}`;
  if (known) sql.run`DELETE FROM search_index WHERE rowid = ${known.place}`;
  sql.run`INSERT OR REPLACE INTO search_places VALUES (${kind}, ${id}, ${place})`;
  if (!title) return;
  sql.run`
    INSERT INTO search_index (rowid, kind, object_id, title, words)
    VALUES (${place}, ${kind}, ${id}, ${indexed(title.slice(0, 500))},
      ${indexed((words ?? "").slice(0, 500))})`;
}
