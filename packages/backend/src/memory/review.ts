import type { MemoryReviewRow, OneMemory } from "@quillmere/schema/procedures/memory.ts";
import type { WriteContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { isShareable, memoryAt } from "../read-models/memories.ts";
import { namesIn } from "../read-models/names.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { notFound } from "../refusal.ts";
import { eventWithId } from "../store/event-log.ts";
import { isWhole } from "../store/model-tables.ts";
import { memoryInUse } from "./memory-in-use.ts";
import { type Note, notesOf, noteWithId } from "./notes.ts";
import { type OpenMemory, rememberedFor, sessionTitle } from "./remembered.ts";

const MOST = 200;

/** All that memory holds for the caller: what was remembered, and what was noted from sessions. */
export function reviewMemories(context: ReadContext): {
  memories: MemoryReviewRow[];
  truncated: boolean;
} {
  const { active } = memoryInUse(context.sql, context.now);
  const remembered = first(rememberedFor(context), MOST + 1).map((memory) => {
    return { cited: memory.id, row: () => rememberedRow(context, memory) };
  });
  const derived = first(notesOf(context, active), MOST + 1).map((note) => {
    return { cited: lastCited(note), row: () => derivedRow(context, note) };
  });
  // The ids of events rise with time.
  const all = [...remembered, ...derived].sort((a, b) => (a.cited < b.cited ? 1 : -1));
  return {
    memories: all.slice(0, MOST).map(({ row }) => row()),
    truncated: all.length > MOST || !isWhole(context.sql, "memories"),
  };
}

export function markShareable(
  context: WriteContext,
  { id: memoryId, kind: memoryKind, shareable }: OneMemory & { shareable: boolean },
): null {
  needOpenMemory(context, { id: memoryId, kind: memoryKind });
  if (isShareable(context.sql, memoryId) === shareable) return null;
  context.append("quillmere.memory.shareable_set", { memoryId, memoryKind, shareable });
  return null;
}

function rememberedRow(context: ReadContext, memory: OpenMemory): MemoryReviewRow {
  const { sql } = context;
  const { id, sessionId, statement, type } = memory;
  const event = eventWithId(sql, id);
  return {
    id,
    kind: "remembered",
    statement,
    type,
    shareable: isShareable(sql, id),
    session: sessionId ? { title: sessionTitle(sql, sessionId) } : null,
    at: event?.occurredAt ?? new Date(context.now).toISOString(),
    ...ownership(context, event?.actor.id),
  };
}

function derivedRow(context: ReadContext, note: Note): MemoryReviewRow {
  const { sql } = context;
  const { id, statement, type, title, starterId } = note;
  return {
    id,
    kind: "derived",
    statement,
    type,
    shareable: isShareable(sql, id),
    session: { title },
    at: eventWithId(sql, lastCited(note))?.occurredAt ?? new Date(context.now).toISOString(),
    ...ownership(context, starterId),
  };
}

function needOpenMemory(context: ReadContext, { id, kind }: OneMemory): void {
  const { sql } = context;
  const memory = kind === "derived" ? undefined : memoryAt(sql, id);
  const note = kind === "derived" ? noteWithId(sql, id) : undefined;
  const sessionId = note?.sessionId ?? memory?.session_id;
  if (!(note || memory) || (sessionId && !canOpenSession(context, sessionId))) throw notFound();
}

function ownership(context: ReadContext, ownerId: string | null | undefined) {
  const { principalId, formerIds = [] } = context.caller;
  const mine = Boolean(ownerId) && [principalId, ...formerIds].includes(ownerId ?? "");
  return { mine, by: mine ? null : (namesIn(context).get(ownerId ?? "") ?? null) };
}

function lastCited({ citations }: Note): string {
  return citations.toSorted().at(-1) ?? "";
}

function first<Value>(values: Iterable<Value>, count: number): Value[] {
  const found: Value[] = [];
  for (const value of values) if (found.push(value) >= count) break;
  return found;
}
