import type { KnowledgeDocWritten } from "@quillmere/schema/events/knowledge.ts";
import { eventWithId } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/** A doc as a model wrote it last. */
export type WrittenByModel = KnowledgeDocWritten & {
  /** Somebody deleted or archived it. */
  isGone: boolean;
};

export function docsByModel(sql: Sql): WrittenByModel[] {
  const rows = sql.all<{ event_id: string; is_gone: number }>`
    SELECT event_id, deleted OR coalesce(state ->> '$.facts.archived.value', 0) AS is_gone
    FROM doc_writings JOIN docs USING (doc_id)`;
  return rows.flatMap(({ event_id, is_gone }) => {
    const event = eventWithId(sql, event_id);
    const isWriting = event?.type === "quillmere.knowledge.doc_written";
    return isWriting ? [{ ...event.payload, isGone: is_gone === 1 }] : [];
  });
}
