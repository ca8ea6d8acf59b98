import { MemoryType } from "@quillmere/schema/memory-claims.ts";
import { typedText } from "@quillmere/schema/procedures/procedure.ts";
import { z } from "zod";
import type { WriteContext } from "../context.ts";
import { pruneDocs } from "../knowledge/write-doc.ts";
import { memoryAt } from "../read-models/memories.ts";
import { needOpenSession } from "../read-models/session-access.ts";
import { notFound } from "../refusal.ts";
import { eventWithId } from "../store/event-log.ts";

export const RememberInput = z.object({
  statement: typedText(4000, "The memory"),
  type: MemoryType.optional(),
  /** The memory that this one takes the place of. */
  supersedes: z.string().min(1).max(64).optional(),
  sessionId: z.guid().optional(),
});

export const ForgetInput = z.object({ eventId: z.string().min(1).max(64) });

export function remember(
  context: WriteContext,
  { statement, type, supersedes, ...given }: z.output<typeof RememberInput>,
): { eventId: string } {
  // A correction stays with the session that the memory came from.
  const before = supersedes ? openMemory(context, supersedes) : undefined;
  const sessionId = given.sessionId ?? before?.sessionId;
  if (sessionId) needOpenSession(context, sessionId);
  const memory = { statement, type, supersedes, sessionId };
  const eventId = context.append("quillmere.memory.remembered", memory);
  if (supersedes) pruneDocs(context, (cited) => cited.includes(supersedes));
  return { eventId };
}

export function forget(
  context: WriteContext,
  { eventId }: z.output<typeof ForgetInput>,
): Record<string, never> {
  const { statement, type = "Fact", sessionId } = openMemory(context, eventId);
  const anchor = { type, statement, citations: [eventId] };
  // It repeats the statement: only who may read the session may read that.
  context.append("quillmere.memory.curated", { action: "deprecated", anchor }, { sessionId });
  pruneDocs(context, (cited) => cited.includes(eventId));
  return {};
}

/** A memory that still stands, and that the caller may read. */
function openMemory(context: WriteContext, eventId: string) {
  const event = memoryAt(context.sql, eventId) && eventWithId(context.sql, eventId);
  if (event?.type !== "quillmere.memory.remembered") throw notFound();
  const { sessionId } = event.payload;
  if (sessionId) needOpenSession(context, sessionId);
  return event.payload;
}
