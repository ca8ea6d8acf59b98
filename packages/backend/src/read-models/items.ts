import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** The workspace's own issues, as far as sessions name them. */
export const items: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE items (
      item_id TEXT PRIMARY KEY,
      ref TEXT,
      title TEXT,
      title_at TEXT NOT NULL DEFAULT '',
      deleted INTEGER NOT NULL DEFAULT 0
    ) STRICT;
    CREATE INDEX items_by_ref ON items (ref);
  `,
  fold(sql, events) {
    for (const event of events) foldItem(sql, event);
  },
};

export function itemLink(sql: Sql, itemId: string): WorkLink | null {
  const row = sql.get<{ ref: string; title: string }>`
    SELECT ref, title FROM items WHERE item_id = ${itemId} AND ref IS NOT NULL AND deleted = 0`;
  return row ? { kind: "item", ...row, url: null, entityId: itemId } : null;
}

export function itemWithRef(sql: Sql, ref: string): WorkLink | null {
  const row = sql.get<{ item_id: string }>`SELECT item_id FROM items WHERE ref = ${ref}`;
  return row ? itemLink(sql, row.item_id) : null;
}

function foldItem(sql: Sql, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.item.created":
      sql.run`
        INSERT INTO items (item_id, ref) VALUES (${event.payload.itemId}, ${event.payload.ref})
        ON CONFLICT DO UPDATE SET ref = excluded.ref`;
      saveTitle(sql, event, event.payload);
      break;
    case "quillmere.item.updated":
      saveTitle(sql, event, event.payload);
      break;
    case "quillmere.item.deleted":
      sql.run`
        INSERT INTO items (item_id, deleted) VALUES (${event.payload.itemId}, 1)
        ON CONFLICT DO UPDATE SET deleted = 1`;
      break;
    default:
  }
}

function saveTitle(
  sql: Sql,
  { occurredAt, id }: StoredEvent,
  { itemId, title }: { itemId: string; title?: string },
): void {
  if (title === undefined) return;
  sql.run`
    INSERT INTO items (item_id, title, title_at) VALUES (${itemId}, ${title}, ${`${occurredAt} ${id}`})
    ON CONFLICT DO UPDATE SET title = excluded.title, title_at = excluded.title_at
    WHERE excluded.title_at > title_at`;
}
