import type { SavedView } from "@quillmere/schema/procedures/views.ts";

export const SURFACE_LABEL = { issues: "Issues", sessions: "Sessions" } as const;

export const viewHref = ({ id }: Pick<SavedView, "id">): string =>
  `/views/${encodeURIComponent(id)}`;

/** Where the web app shows a view. */
export function viewTarget({ id, surface, query }: SavedView): string {
  return `/${surface}?${new URLSearchParams({ ...query, view: id })}`;
}

/** The reader's own first; in each part the one that changed last. */
export function orderViews(views: readonly SavedView[]): SavedView[] {
  const changedAt = ({ updatedAt }: SavedView) => Date.parse(updatedAt) || 0;
  return [...views].sort((a, b) => Number(b.mine) - Number(a.mine) || changedAt(b) - changedAt(a));
}

/** "shared, by Tomas Lind" */
export function ownerWords({ scope, mine, ownerName }: SavedView): string {
  const whose = scope === "shared" ? "shared" : "personal";
  return mine || !ownerName ? whose : `${whose}, by ${ownerName}`;
}
