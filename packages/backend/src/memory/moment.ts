import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import type { MemoryMoment, MomentEntry, OneMemory } from "@quillmere/schema/procedures/memory.ts";
import type { ReadContext } from "../read-context.ts";
import { memoryAt } from "../read-models/memories.ts";
import { namesIn } from "../read-models/names.ts";
import { harnessLabel } from "../read-models/rosters.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { notFound } from "../refusal.ts";
import { eventAt, eventWithId, messagePlaces, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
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
function citationsOf(context: ReadContext, { id, kind }: OneMemory): string[] {
  const { sql } = context;
  if (kind === "derived") {
    const note = noteWithId(sql, id);
    if (!note || !canOpenSession(context, note.sessionId)) throw notFound();
    return note.citations;
  }
  const memory = memoryAt(sql, id);
  const sessionId = memory?.session_id;
  if (!memory || (sessionId && !canOpenSession(context, sessionId))) throw notFound();
  // The first characters of an id are its time: what was said in the same moment counts, too.
  const until = `${firstStated(sql, id).slice(0, 10)}~`;
  const [said] = sessionId ? linesUntil(context, sessionId, until, 1) : [];
  return [said?.eventId ?? id];
}

/** A correction is about the moment of what it corrects. */
function firstStated(sql: Sql, id: string): string {
  const event = eventWithId(sql, id);
  const before = event?.type === "quillmere.memory.remembered" && event.payload.supersedes;
  return before && before < id ? firstStated(sql, before) : id;
}

function linesBefore(context: ReadContext, { id, sessionId }: StoredEvent): MomentEntry[] {
  const lines = sessionId ? linesUntil(context, sessionId, id, BEFORE + 1) : [];
  return lines.filter(({ eventId }) => eventId !== id).slice(-BEFORE);
}

/** The last lines of a session up to an event. */
function linesUntil(context: ReadContext, sessionId: string, until: string, count: number) {
  const lines: MomentEntry[] = [];
  for (const place of messagePlaces(context.sql, sessionId, until).toReversed()) {
    const event = eventAt(context.sql, place);
    const line = event && entryOf(context, event);
    if (line && lines.push(line) >= count) break;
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
    eventId,
    at,
    text,
    who: agent ?? namesIn(context).get(actor.id) ?? "Somebody",
    sessionTitle: sessionId ? sessionTitle(context.sql, sessionId) : null,
  };
}
