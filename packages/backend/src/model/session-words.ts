import type { SessionWords, UnreadSessions } from "@quillmere/schema/procedures/machine/notes.ts";
import type { ReadContext } from "../context.ts";
import { startedByCaller } from "../read-models/session-access.ts";
import { IS_WORK, sessionState } from "../read-models/session-rows.ts";
import { titleOf } from "../read-models/session-state.ts";
import { notFound } from "../refusal.ts";
import { eventAt, messagePlaces } from "../store/event-log.ts";
import { noteSpend } from "./note-spend.ts";

/** After this time without a word a session counts as done for now. */
const QUIET_MS = 10 * 60_000;
/** Older sessions are read when the person asks for their history. */
const RECENT_MS = 7 * 24 * 60 * 60_000;

/** Of one message, and of the beginning and the end of a session: some 30,000 tokens in all. */
const MOST_OF_MESSAGE = 4_000;
const MOST_OF_START = 20_000;
const MOST_OF_END = 80_000;

/** The caller's own sessions that have rested since an agent said something no note has read. */
export function unreadSessions(
  { sql, caller, now }: ReadContext,
  { harnesses, limit }: { harnesses?: string[]; limit: number },
): UnreadSessions {
  const recent = new Date(now - RECENT_MS).toISOString();
  const quiet = new Date(now - QUIET_MS).toISOString();
  const sessions = sql.all<{ sessionId: string; harness: string | null }>`
    SELECT session_id AS sessionId, harness FROM session_rows LEFT JOIN conclusions USING (session_id)
    WHERE listed = 1 AND through_git = 0 AND starter_id = ${caller.principalId}
      AND ${IS_WORK}
      AND sort_at > max(${recent}, coalesce(read_until, '')) AND (ended = 1 OR sort_at < ${quiet})
      AND (${harnesses ? 0 : 1}
        OR harness IN (SELECT value FROM json_each(${JSON.stringify(harnesses ?? [])})))
      AND state ->> '$.transcript.answer.id' > coalesce(basis_event_id, '')
    ORDER BY sort_at DESC LIMIT ${limit}`;
  return { sessions, isLimitReached: noteSpend({ sql, now }).paused };
}

export function sessionWords(
  context: ReadContext,
  { sessionId }: { sessionId: string },
): SessionWords {
  const { sql } = context;
  const state = sessionState(sql, sessionId);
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
