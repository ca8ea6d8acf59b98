import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { type Latest, latest } from "./latest.ts";
import type { ReadModel } from "./read-model.ts";

/** The workspace's own issues, as far as sessions and people are told by them. */
export const items: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE items (
      item_id TEXT PRIMARY KEY,
      ref TEXT,
      title TEXT,
      status TEXT,
      assignee_id TEXT,
      deleted INTEGER NOT NULL,
      state TEXT NOT NULL
    ) STRICT;
    CREATE INDEX items_by_ref ON items (ref);
    CREATE INDEX items_by_assignee ON items (assignee_id) WHERE assignee_id IS NOT NULL;
  `,
  fold(sql, events) {
    for (const event of events) foldItem(sql, event);
  },
};

interface ItemState {
  ref?: string;
  title?: Latest<string>;
  status?: Latest<string>;
  assigneeId?: Latest<string | null>;
  deleted?: true;
}

export function itemLink(sql: Sql, itemId: string): WorkLink | null {
  const row = sql.get<{ ref: string; title: string | null }>`
    SELECT ref, title FROM items WHERE item_id = ${itemId} AND ref IS NOT NULL AND deleted = 0`;
  return row ? { kind: "item", ...row, url: null, entityId: itemId } : null;
}

export function itemWithRef(sql: Sql, ref: string): WorkLink | null {
  const row = sql.get<{ item_id: string }>`SELECT item_id FROM items WHERE ref = ${ref}`;
  return row ? itemLink(sql, row.item_id) : null;
}

/** Open issues by their assignee. */
export function openItemCounts(sql: Sql): ReadonlyMap<string, number> {
  const rows = sql.all<{ assignee_id: string; open: number }>`
    SELECT assignee_id, count(*) AS open FROM items
    WHERE assignee_id IS NOT NULL AND deleted = 0 AND status IS NOT 'done' GROUP BY assignee_id`;
  return new Map(rows.map(({ assignee_id, open }) => [assignee_id, open]));
}

function foldItem(sql: Sql, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.item.created":
    case "quillmere.item.updated":
    case "quillmere.item.status_changed":
    case "quillmere.item.assigned":
    case "quillmere.item.deleted":
      break;
    default:
      return;
  }
  const { itemId } = event.payload;
  const row = sql.get<{ state: string }>`SELECT state FROM items WHERE item_id = ${itemId}`;
  const known: ItemState = row ? JSON.parse(row.state) : {};
  const state = withEvent(known, event);
  sql.run`
    INSERT OR REPLACE INTO items (item_id, ref, title, status, assignee_id, deleted, state)
    VALUES (${itemId}, ${state.ref ?? null}, ${state.title?.value ?? null},
      ${state.status?.value ?? null}, ${state.assigneeId?.value ?? null}, ${state.deleted ? 1 : 0},
      ${JSON.stringify(state)})`;
}

function withEvent(state: ItemState, event: StoredEvent): ItemState {
  switch (event.type) {
    case "quillmere.item.created": {
      const { ref, title, status, assignee } = event.payload;
      return {
        ...state,
        ref,
        title: latest(state.title, event, title),
        status: latest(state.status, event, status),
        assigneeId: latest(state.assigneeId, event, assignee?.id ?? null),
      };
    }
    case "quillmere.item.updated": {
      const { title } = event.payload;
      return title === undefined ? state : { ...state, title: latest(state.title, event, title) };
    }
    case "quillmere.item.status_changed":
      return { ...state, status: latest(state.status, event, event.payload.status) };
    case "quillmere.item.assigned": {
      const assigneeId = event.payload.assignee?.id ?? null;
      return { ...state, assigneeId: latest(state.assigneeId, event, assigneeId) };
    }
    case "quillmere.item.deleted":
      return { ...state, deleted: true };
    default:
      return state;
  }
}
