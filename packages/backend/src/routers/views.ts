import type { SavedView } from "@quillmere/schema/procedures/views.ts";
import type { ReadContext } from "../read-context.ts";
import { namesIn } from "../read-models/names.ts";
import { notFound, Refusal } from "../refusal.ts";
import type { Router } from "./router.ts";

/** Views are made on the web; here they are listed, opened and deleted. */
export const viewsRouter: Router = {
  main: {
    "views.detail": (context, { id }) => {
      const view = openViews(context).find((one) => one.id === id);
      if (!view) throw notFound();
      return view;
    },
    "views.list": (context) => openViews(context),
  },
  writer: {
    "views.delete": (context, { id }) => {
      const view = openViews(context).find((one) => one.id === id);
      if (!view) return null;
      if (!view.mine) {
        throw new Refusal("FORBIDDEN", "Only the person who made a view can delete it.");
      }
      context.sql.run`DELETE FROM saved_views WHERE view_id = ${id}`;
      return null;
    },
  },
};

interface StoredView extends Pick<SavedView, "id" | "name" | "surface" | "updatedAt"> {
  owner: string;
  isShared: number;
  query: string;
}

function openViews(context: ReadContext): SavedView[] {
  const { sql, caller } = context;
  const names = namesIn(context);
  const views = sql.all<StoredView>`
    SELECT view_id AS id, owner_id AS owner, is_shared AS isShared, surface, name, query,
      updated_at AS updatedAt
    FROM saved_views WHERE is_shared = 1 OR owner_id = ${caller.principalId}`;
  return views.map(({ owner, isShared, query, ...view }) => ({
    ...view,
    scope: isShared ? "shared" : "personal",
    mine: owner === caller.principalId,
    ownerName: names.get(owner),
    query: JSON.parse(query),
  }));
}
