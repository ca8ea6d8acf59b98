import { everyCorrectionOf } from "../read-models/knowledge-corrections.ts";
import { isOpenToAll } from "../read-models/session-access.ts";
import { eventWithId } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { withoutBlocks, withoutLines } from "./lines.ts";
import { writingsByModel } from "./written-docs.ts";

/** Everybody may read what this event tells. */
export function isReadable(sql: Sql, eventId: string): boolean {
  const event = eventWithId(sql, eventId);
  return event !== undefined && (!event.sessionId || isOpenToAll(sql, event.sessionId));
}

/** An old text of a doc, without what a model once wrote in it from a session that is private now. */
export function openText(sql: Sql, docId: string, body: string): string {
  const known = new Map<string, boolean>();
  const isClosed = ({ citations }: { citations: readonly string[] }) =>
    !citations.every((id) => {
      const readable = known.get(id) ?? isReadable(sql, id);
      known.set(id, readable);
      return readable;
    });
  const edits = everyCorrectionOf(sql, docId).filter(({ anchor }) => anchor && isClosed(anchor));
  let open = withoutBlocks(
    body,
    edits.flatMap(({ text }) => text ?? []),
  );
  for (const { lines } of writingsByModel(sql, docId)) {
    open = withoutLines(open, lines, lines.filter(isClosed)).body;
  }
  return open;
}
