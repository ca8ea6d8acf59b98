import type { ShareableMemory } from "@quillmere/schema/procedures/machine/notes.ts";
import type { ReadContext } from "../read-context.ts";
import { shareableIds } from "../read-models/memories.ts";
import { isOpenToAll } from "../read-models/session-access.ts";
import { eventWithId } from "../store/event-log.ts";
import { memoryInUse } from "./memory-in-use.ts";
import { notesOf } from "./notes.ts";
import { rememberedFor } from "./remembered.ts";

type Found = Omit<ShareableMemory, "repository" | "harness"> & {
  ownerId: string | null | undefined;
};

/** The caller's own memories that they marked, from sessions that everybody here may read. */
export function shareableMemories(context: ReadContext): ShareableMemory[] {
  const { sql, caller } = context;
  const ids = shareableIds(sql);
  return [...remembered(context, ids), ...noted(context, ids)].flatMap(({ ownerId, ...memory }) => {
    const { sessionId } = memory;
    if (ownerId !== caller.principalId || !isOpenToAll(sql, sessionId)) return [];
    const row = sql.get<{ repository: string | null; harness: string | null }>`
      SELECT repository, harness FROM session_rows WHERE session_id = ${sessionId}`;
    return row ? [{ ...memory, ...row }] : [];
  });
}

function remembered(context: ReadContext, ids: readonly string[]): Found[] {
  return [...rememberedFor(context, ids)].flatMap(({ sessionId, ...memory }) => {
    if (!sessionId) return [];
    const ownerId = eventWithId(context.sql, memory.id)?.actor.id;
    return [{ ...memory, kind: "remembered", sessionId, cites: [memory.id], ownerId }];
  });
}

function noted(context: ReadContext, ids: readonly string[]): Found[] {
  const { active } = memoryInUse(context.sql, context.now);
  return [...notesOf(context, active, ids)].map((note) => {
    const { id, type, statement, sessionId, citations: cites, starterId: ownerId } = note;
    return { id, kind: "derived", type, statement, sessionId, cites, ownerId };
  });
}
