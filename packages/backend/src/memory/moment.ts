import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import type { MemoryMoment, MomentEntry, OneMemory } from "@quillmere/schema/procedures/memory.ts";
import type { ReadContext } from "../context.ts";
import { memoryAt } from "../read-models/memories.ts";
import { namesIn } from "../read-models/names.ts";
import { harnessLabel } from "../read-models/rosters.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { notFound } from "../refusal.ts";
import { eventAt, eventWithId, messagePlaces, type StoredEvent } from "../store/event-log.ts";
import { noteWithId } from "./notes.ts";
import { sessionTitle } from "./remembered.ts";

/** Lines said before the one that a memory rests on. */
const BEFORE = 4;
const LONGEST_LINE = 2000;

/** What a memory rests on, with the words that led to it. */
export function memoryMoment(context: ReadContext, memory: OneMemory): MemoryMoment {
  const ids = citationsOf(context, memory);
  const cited = ids.toSorted().flatMap((id) => eventWithId(context.sql, id) ?? []);
  const open = cited.filter(({ sessionId }) => !sessionId || canOpenSession(context, sessionId));
  return {
    before: open[0] ? linesBefore(context, open[0]) : [],
    cited: open.flatMap((event) => entryOf(context, event) ?? []),
  };
}

/** Somebody remembers what was just said. Outside a session the statement is its own source. */
function citationsOf({ sql, ...context }: ReadContext, { id, kind }: OneMemory): string[] {
  if (kind === "derived") {
    const note = noteWithId(sql, id);
    if (!note || !canOpenSession({ sql, ...context }, note.sessionId)) throw notFound();
    return note.citations;
  }
  const memory = memoryAt(sql, id);
  const sessionId = memory?.session_id;
  if (!memory || (sessionId && !canOpenSession({ sql, ...context }, sessionId))) throw notFound();
  const said = sessionId ? messagePlaces(sql, sessionId, id).at(-1) : undefined;
  return [(said && eventAt(sql, said)?.id) || id];
}

function linesBefore(context: ReadContext, { id, sessionId }: StoredEvent): MomentEntry[] {
  if (!sessionId) return [];
  const lines: MomentEntry[] = [];
  for (const place of messagePlaces(context.sql, sessionId, id).toReversed()) {
    const event = eventAt(context.sql, place);
    const line = event && event.id !== id ? entryOf(context, event) : undefined;
    if (line && lines.push(line) >= BEFORE) break;
  }
  return lines.reverse();
}

function entryOf(context: ReadContext, event: StoredEvent): MomentEntry | undefined {
  const { id: eventId, occurredAt: at, sessionId, actor, payload, type } = event;
  const isMessage = type === "quillmere.session.message_posted";
  if (!isMessage && type !== "quillmere.memory.remembered") return undefined;
  const text = (isMessage ? payload.text : payload.statement).trim().slice(0, LONGEST_LINE);
  if (text === "") return undefined;
  const isAgent = isMessage && payload.role === "assistant";
  const agent = isAgent ? harnessLabel(harnessOfAgent(payload.agent) ?? "The agent") : undefined;
  return {
    ...{ eventId, at, text },
    who: agent ?? namesIn(context).get(actor.id) ?? "Somebody",
    sessionTitle: sessionId ? sessionTitle(context.sql, sessionId) : null,
  };
}
