import { ticketId } from "../entity-ids.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** Lines that people struck from the briefs of issues, or put back. */
export const briefStrikes: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE brief_strikes (
      item_id TEXT NOT NULL,
      line_key TEXT NOT NULL,
      struck INTEGER NOT NULL,
      person_id TEXT NOT NULL,
      changed_at TEXT NOT NULL,
      PRIMARY KEY (item_id, line_key)
    ) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload, actor, occurredAt, id } of events) {
      if (type !== "quillmere.brief.line_struck") continue;
      const { issue, itemId = ticketId(issue.source, issue.sourceId), line, action } = payload;
      sql.run`
        INSERT INTO brief_strikes VALUES (${itemId}, ${line.key}, ${action === "struck" ? 1 : 0},
          ${actor.id}, ${`${occurredAt} ${id}`})
        ON CONFLICT DO UPDATE SET struck = excluded.struck, person_id = excluded.person_id,
          changed_at = excluded.changed_at
        WHERE excluded.changed_at > changed_at`;
    }
  },
};

/** By the line's key: who struck it. */
export function strikesOf(sql: Sql, itemId: string): ReadonlyMap<string, string> {
  const rows = sql.all<{ line_key: string; person_id: string }>`
    SELECT line_key, person_id FROM brief_strikes WHERE item_id = ${itemId} AND struck = 1`;
  return new Map(rows.map(({ line_key, person_id }) => [line_key, person_id]));
}
