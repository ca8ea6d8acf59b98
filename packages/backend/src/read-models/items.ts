import type { ObjectVisibility } from "@quillmere/schema/events/visibility.ts";
import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import type { ReadContext } from "../context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { openTo, visibleTo } from "./access.ts";
import { type Latest, latest } from "./latest.ts";
import type { ReadModel } from "./read-model.ts";

/** The workspace's own issues, as far as sessions and people are told by them. */
export const items: ReadModel = {
  version: 3,
  tables: `
    CREATE TABLE items (
      item_id TEXT PRIMARY KEY,
      ref TEXT,
      title TEXT,
      description TEXT,
      status TEXT,
      assignee_id TEXT,
      open_to TEXT NOT NULL CHECK (open_to <> ''),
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
  description?: Latest<string>;
  status?: Latest<string>;
  assigneeId?: Latest<string | null>;
  creatorId?: string;
  scope?: Latest<ObjectVisibility>;
  /** People who were let in. */
  readers?: string[];
  deleted?: true;
}

export interface OpenItem {
  item_id: string;
  ref: string;
  title: string | null;
  description: string | null;
  /** See `access.ts`. */
  open_to: string;
}

type Reader = Pick<ReadContext, "sql" | "caller">;

/** An issue that is there and that the caller may read. */
export function openItem({ sql, caller }: Reader, itemId: string): OpenItem | undefined {
  return sql.get<OpenItem>`
    SELECT item_id, ref, title, description, open_to FROM items
    WHERE item_id = ${itemId} AND ref IS NOT NULL AND deleted = 0 AND ${visibleTo(caller)}`;
}

export function madeByCaller({ sql, caller }: Reader, itemId: string): boolean {
  const item = sql.get<{ creator: string | null }>`
    SELECT state ->> '$.creatorId' AS creator FROM items WHERE item_id = ${itemId}`;
  return item?.creator === caller.principalId;
}

export function itemLink(context: Reader, itemId: string): WorkLink | null {
  const item = openItem(context, itemId);
  if (!item) return null;
  return { kind: "item", ref: item.ref, title: item.title, url: null, entityId: itemId };
}

export function itemWithRef(context: Reader, ref: string): WorkLink | null {
  const row = context.sql.get<{ item_id: string }>`SELECT item_id FROM items WHERE ref = ${ref}`;
  return row ? itemLink(context, row.item_id) : null;
}

/** Open issues that the caller may read, by their assignee. */
export function openItemCounts({ sql, caller }: Reader): ReadonlyMap<string, number> {
  const rows = sql.all<{ assignee_id: string; open: number }>`
    SELECT assignee_id, count(*) AS open FROM items
    WHERE assignee_id IS NOT NULL AND ref IS NOT NULL AND deleted = 0 AND status IS NOT 'done'
      AND ${visibleTo(caller)}
    GROUP BY assignee_id`;
  return new Map(rows.map(({ assignee_id, open }) => [assignee_id, open]));
}

function foldItem(sql: Sql, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.item.created":
    case "quillmere.item.updated":
    case "quillmere.item.status_changed":
    case "quillmere.item.assigned":
    case "quillmere.item.visibility_set":
    case "quillmere.item.access_granted":
    case "quillmere.item.deleted":
      break;
    default:
      return;
  }
  const { itemId } = event.payload;
  const row = sql.get<{ state: string }>`SELECT state FROM items WHERE item_id = ${itemId}`;
  const known: ItemState = row ? JSON.parse(row.state) : {};
  const state = withEvent(known, event);
  const readers = [state.creatorId, ...(state.readers ?? [])];
  sql.run`
    INSERT OR REPLACE INTO items
    VALUES (${itemId}, ${state.ref ?? null}, ${state.title?.value ?? null},
      ${state.description?.value ?? null}, ${state.status?.value ?? null},
      ${state.assigneeId?.value ?? null}, ${openTo(state.scope?.value ?? "workspace", readers)}, ${state.deleted ? 1 : 0},
      ${JSON.stringify(state)})`;
}

function withEvent(state: ItemState, event: StoredEvent): ItemState {
  switch (event.type) {
    case "quillmere.item.created": {
      const { ref, title, description = "", status, assignee, visibility } = event.payload;
      return {
        ...state,
        ref,
        title: latest(state.title, event, title),
        description: latest(state.description, event, description),
        status: latest(state.status, event, status),
        assigneeId: latest(state.assigneeId, event, assignee?.id ?? null),
        creatorId: event.actor.id,
        scope: latest(state.scope, event, visibility ?? "workspace"),
      };
    }
    case "quillmere.item.updated": {
      const { title, description } = event.payload;
      return {
        ...state,
        ...(title !== undefined && { title: latest(state.title, event, title) }),
        ...(description !== undefined && {
          description: latest(state.description, event, description),
        }),
      };
    }
    case "quillmere.item.status_changed":
      return { ...state, status: latest(state.status, event, event.payload.status) };
    case "quillmere.item.assigned": {
      const assigneeId = event.payload.assignee?.id ?? null;
      return { ...state, assigneeId: latest(state.assigneeId, event, assigneeId) };
    }
    case "quillmere.item.visibility_set":
      return { ...state, scope: latest(state.scope, event, event.payload.scope) };
    case "quillmere.item.access_granted":
      return { ...state, readers: [...(state.readers ?? []), event.payload.principalId] };
    case "quillmere.item.deleted":
      return { ...state, deleted: true };
    default:
      return state;
  }
}
