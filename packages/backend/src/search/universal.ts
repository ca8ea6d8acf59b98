import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import type { ReadContext } from "../read-context.ts";
import { visibleTo } from "../read-models/access.ts";
import { itemLink, itemWithRef } from "../read-models/items.ts";
import { memoryAt } from "../read-models/memories.ts";
import { namesIn } from "../read-models/names.ts";
import { agentId, harnessesIn, harnessLabel } from "../read-models/rosters.ts";
import { type IndexMatch, searchMatches } from "../read-models/search-index.ts";
import { sessionsTelling } from "../read-models/search-texts.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { IS_WORK } from "../read-models/session-rows.ts";

const QUERY_LENGTH = 200;

/** An exact key stands above any match of words, a name above most. */
const KEY_SCORE = 1000;
const NAME_SCORE = 10;

/** Everything that a text finds, as far as the caller may open it, the best first. */
export function universalSearch(
  context: ReadContext,
  { query, limit }: { query: string; limit: number },
): SearchHit[] {
  const text = query.slice(0, QUERY_LENGTH).trim();
  const words = text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const titled = openHits(context, searchMatches(context.sql, words), limit);
  const hits = [
    ...issueWithKey(context, text),
    ...titled,
    ...tellingHits(context, words, limit - titled.length),
    ...nameHits(context, words),
  ];
  const first = new Map<string, SearchHit>();
  for (const hit of hits.sort((a, b) => b.score - a.score)) {
    const key = `${hit.type}:${hit.id}`;
    if (!first.has(key)) first.set(key, hit);
  }
  return [...first.values()].slice(0, limit);
}

function issueWithKey(context: ReadContext, text: string): SearchHit[] {
  const link = itemWithRef(context, text.toUpperCase());
  if (!link?.entityId) return [];
  const { ref, entityId: id, title } = link;
  return [{ type: "issue", id, title: title ?? ref, ref, score: KEY_SCORE }];
}

/** The best matches that the caller may open. */
function openHits(context: ReadContext, matches: Iterable<IndexMatch>, limit: number): SearchHit[] {
  const hits: SearchHit[] = [];
  for (const match of matches) {
    const hit = hitOf(context, match);
    if (hit && hits.push(hit) >= limit) break;
  }
  return hits;
}

/** Sessions that tell of it without having it in their title come last. */
function tellingHits(context: ReadContext, words: readonly string[], limit: number): SearchHit[] {
  const hits: SearchHit[] = [];
  if (limit <= 0) return hits;
  for (const id of sessionsTelling(context.sql, words)) {
    const hit = sessionHit(context, id, 0);
    if (hit && hits.push(hit) >= limit) break;
  }
  return hits;
}

function hitOf(context: ReadContext, match: IndexMatch): SearchHit | undefined {
  const { kind, object_id: id, title, score } = match;
  switch (kind) {
    case "issue": {
      const ref = itemLink(context, id)?.ref;
      return ref ? { type: "issue", id, title, ref, score } : undefined;
    }
    case "session":
      return sessionHit(context, id, score);
    case "decision": {
      const memory = memoryAt(context.sql, id);
      const sessionId = memory?.session_id ?? undefined;
      if (!memory || (sessionId && !canOpenSession(context, sessionId))) return undefined;
      return { type: "decision", id, title, sessionId, score };
    }
  }
}

/**
 * Subagents' sessions show inside their parent, and those of a Local team in that team. Conversations
 * with the assistant have a list of their own.
 */
function sessionHit(
  { sql, caller }: ReadContext,
  id: string,
  score: number,
): SearchHit | undefined {
  const row = sql.get<{ title: string | null; agent: string | null }>`
    SELECT row ->> '$.idle.displayTitle' AS title, row ->> '$.idle.attributes.agent' AS agent
    FROM session_rows
    WHERE session_id = ${id} AND listed = 1 AND ${IS_WORK} AND ${visibleTo(caller)}`;
  if (!row) return undefined;
  const { title, agent: subtitle } = row;
  return {
    type: "session",
    id,
    title: title ?? "Untitled session",
    subtitle: subtitle ?? undefined,
    sessionId: id,
    score,
  };
}

function nameHits(context: ReadContext, words: readonly string[]): SearchHit[] {
  if (words.length === 0) return [];
  const people = [...namesIn(context)]
    .filter(([, name]) => nameBegins(name, words))
    .map(([id, title]): SearchHit => ({ type: "person", id, title, score: NAME_SCORE }));
  const agents = [...harnessesIn(context).keys()]
    .filter((harness) => nameBegins(`${harness} ${harnessLabel(harness)}`, words))
    .map((harness): SearchHit => {
      return { type: "agent", id: agentId(harness), title: harness, score: NAME_SCORE };
    });
  return [...people, ...agents];
}

/** Each word begins a part of the name. */
function nameBegins(name: string, words: readonly string[]): boolean {
  const parts = name.toLowerCase().split(/[^\p{L}\p{M}\p{N}]+/u);
  return words.every((word) => parts.some((part) => part.startsWith(word.toLowerCase())));
}
