import type { SessionWords, UnreadSessions } from "@quillmere/schema/procedures/machine/notes.ts";
import { memoryInUse } from "../memory/memory-in-use.ts";
import { sessionsToRead } from "../memory/sessions-to-read.ts";
import type { ReadContext } from "../read-context.ts";
import { titleOf } from "../read-models/folded-session.ts";
import { startedByCaller } from "../read-models/session-access.ts";
import type { RowContext } from "../read-models/session-list.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { notFound } from "../refusal.ts";
import { eventAt, messagePlaces } from "../store/event-log.ts";
import { noteSpend } from "./note-spend.ts";

/** Of one message, and of the beginning and the end of a session: some 30,000 tokens in all. */
const MOST_OF_MESSAGE = 4_000;
const MOST_OF_START = 20_000;
const MOST_OF_END = 80_000;

/** The caller's own sessions that memory has to read, those for everybody's notes first. */
export function unreadSessions(
  context: RowContext,
  wanted: { harnesses?: string[]; limit: number },
): UnreadSessions {
  const used = memoryInUse(context.sql, context.now);
  const versions = [used.active, used.shadow].filter((version) => version !== null);
  const sessions = versions.flatMap((version) =>
    sessionsToRead(context, version, used, wanted).map((session) => ({ ...session, version })),
  );
  const { limitUsd, todayUsd } = noteSpend(context);
  return { sessions: sessions.slice(0, wanted.limit), leftUsd: Math.max(0, limitUsd - todayUsd) };
}

export function sessionWords(
  context: ReadContext,
  { sessionId }: { sessionId: string },
): SessionWords {
  const { sql } = context;
  const state = foldedSession(sql, sessionId);
  const row = sql.get<{ until: string }>`
    SELECT sort_at AS until FROM session_rows WHERE session_id = ${sessionId}`;
  if (!state || !row || !startedByCaller(context, sessionId)) throw notFound();
  const places = messagePlaces(sql, sessionId);
  const end = read(context, places.toReversed(), MOST_OF_END);
  const start = read(context, places.slice(0, places.length - end.read), MOST_OF_START);
  const messages = [...start.messages, ...end.messages.toReversed()];
  return { title: titleOf(state), until: row.until, messages };
}

/** Messages in the order of their places, until they are long enough. */
function read({ sql }: ReadContext, places: readonly number[], mostCharacters: number) {
  const messages: SessionWords["messages"] = [];
  let characters = 0;
  let read = 0;
  for (const place of places) {
    if (characters >= mostCharacters) break;
    read += 1;
    const event = eventAt(sql, place);
    if (event?.type !== "quillmere.session.message_posted") continue;
    const { role, target } = event.payload;
    const text = event.payload.text.trim().slice(0, MOST_OF_MESSAGE);
    if (!text || target === "room") continue;
    characters += text.length;
    const by = role === "assistant" ? "agent" : "person";
    messages.push({ eventId: event.id, at: event.occurredAt, role: by, text });
  }
  return { messages, read };
}
