import { wordsOf } from "@quillmere/schema/memory-claims.ts";
import type { RecallResult } from "@quillmere/schema/procedures/memory.ts";
import { relevance, stemOf, tellingWords } from "@quillmere/schema/relevance.ts";
import type { ReadContext } from "../read-context.ts";
import { memoriesTelling } from "../read-models/memory-texts.ts";
import { sessionsOnAny } from "../read-models/search-texts.ts";
import { eventAt, messagePlaces, type StoredEvent } from "../store/event-log.ts";
import { forgottenIn } from "./forgotten.ts";
import { memoryInUse } from "./memory-in-use.ts";
import { notesOf } from "./notes.ts";
import { rememberedFor, sessionTitle } from "./remembered.ts";

/** What somebody chose to remember counts more than a note of a model, and that more than talk. */
const WEIGHTS = { remembered: 1.2, note: 1, said: 0.6 };

/** Memories and notes that are compared with a question. */
const MOST_MEMORIES = 1000;
/** Conversations that are looked through for a question, and messages of each. */
const MOST_SESSIONS = 20;
const MOST_MESSAGES = 400;
const LONGEST_PASSAGE = 600;

interface Found {
  content: string;
  score: number;
  citations: { eventId: string; sessionId: string | null }[];
}

/** What the workspace knows about a question, as far as the caller may read it, the best first. */
export function recall(
  context: ReadContext,
  { query, limit }: { query: string; limit: number },
): RecallResult[] {
  const asked = tellingWords(query);
  if (asked.length === 0) return [];
  const telling = memoriesTelling(context.sql, asked, MOST_MEMORIES);
  const known = [
    ...rememberedAbout(context, asked, telling),
    ...notedAbout(context, asked, telling),
  ];
  const enough = known.length >= limit;
  const found = enough ? known : [...known, ...saidAbout(context, asked, known)];
  return once(found.sort((a, b) => b.score - a.score))
    .slice(0, limit)
    .map(({ content, citations }) => ({
      content,
      citations: citations.map(({ eventId, sessionId }) => ({
        sourceEventId: eventId,
        ...(sessionId && { session: sessionCited(context, sessionId) }),
      })),
    }));
}

/** The same words may be found as a memory, in a note and in a message: the first of these stays. */
function once(found: readonly Found[]): Found[] {
  const said = new Set<string>();
  return found.filter(({ content }) => {
    const words = wordsOf(content);
    return !said.has(words) && said.add(words);
  });
}

function rememberedAbout(
  context: ReadContext,
  asked: readonly string[],
  ids: readonly string[],
): Found[] {
  const found: Found[] = [];
  for (const { id, sessionId, statement } of rememberedFor(context, ids)) {
    const score = relevance(asked, statement) * WEIGHTS.remembered;
    if (score === 0) continue;
    found.push({ content: statement, score, citations: [{ eventId: id, sessionId }] });
  }
  return found;
}

function notedAbout(
  context: ReadContext,
  asked: readonly string[],
  ids: readonly string[],
): Found[] {
  const { active } = memoryInUse(context.sql, context.now);
  const found: Found[] = [];
  for (const { sessionId, statement, citations } of notesOf(context, active, ids)) {
    const score = relevance(asked, statement) * WEIGHTS.note;
    if (score === 0) continue;
    const cited = citations.map((eventId) => ({ eventId, sessionId }));
    found.push({ content: statement, score, citations: cited });
  }
  return found;
}

/** The best message of each conversation on it that no memory cites yet. */
function saidAbout(context: ReadContext, asked: readonly string[], known: Found[]): Found[] {
  const { sql } = context;
  const cited = new Set(known.flatMap(({ citations }) => citations.map(({ eventId }) => eventId)));
  const isForgotten = forgottenIn(sql);
  const found: Found[] = [];
  for (const sessionId of sessionsOnAny(context, asked.map(stemOf), MOST_SESSIONS)) {
    let best: { event: StoredEvent; content: string; score: number } | undefined;
    for (const place of messagePlaces(sql, sessionId).slice(-MOST_MESSAGES)) {
      const event = eventAt(sql, place);
      if (event?.type !== "quillmere.session.message_posted" || cited.has(event.id)) continue;
      const content = passageOn(asked, event.payload.text);
      // Somebody asked the same before: that is no answer.
      const isQuestion = /\?(?:\s|$)/.test(content);
      const score = isQuestion ? 0 : relevance(asked, content) * WEIGHTS.said;
      if (score > (best?.score ?? 0) && !isForgotten(content)) best = { event, content, score };
    }
    if (!best) continue;
    const { content, score, event } = best;
    found.push({ content, score, citations: [{ eventId: event.id, sessionId }] });
  }
  return found;
}

/** The paragraph of a message that tells most of what was asked. */
function passageOn(asked: readonly string[], text: string): string {
  const paragraphs = text.split(/\n\s*\n/).map((paragraph) => paragraph.trim());
  const [best = ""] = paragraphs.toSorted((a, b) => relevance(asked, b) - relevance(asked, a));
  return best.length > LONGEST_PASSAGE ? `${best.slice(0, LONGEST_PASSAGE - 1)}…` : best;
}

function sessionCited({ sql }: ReadContext, sessionId: string) {
  return { entityId: sessionId, sessionId, title: sessionTitle(sql, sessionId) };
}
