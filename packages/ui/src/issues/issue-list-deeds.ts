import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { issueHref } from "../links/hrefs.ts";
import type { Spot } from "../menus/popover.tsx";
import { besideFocusedRow } from "./focused-row.ts";
import type { KeyAction, PropertyField } from "./issue-keys.ts";
import type { IssuesHost } from "./issues-host.tsx";
import type { LookedAtIssues } from "./use-issues-list.ts";
import type { OpenParts } from "./use-open-parts.ts";

export interface IssueListDeedsOptions {
  list: LookedAtIssues;
  parts: OpenParts;
  host: Pick<IssuesHost, "open" | "openInNewTab">;
  onDispatch?: (issues: readonly IssueRow[]) => void;
}

export type IssueListDeeds = ReturnType<typeof issueListDeeds>;

/** What keys, the right click and the bar of selected issues do. */
export function issueListDeeds({ list, parts, host, onDispatch }: IssueListDeedsOptions) {
  const { state, change, focus, selection, targets } = list;
  const { focused } = focus;
  const openProperty = (field: PropertyField, at: Spot = besideFocusedRow()) =>
    parts.setLayer({ kind: "property", field, at });
  const askDelete = () => parts.setLayer({ kind: "delete", issues: targets });
  const dispatch = () => onDispatch?.(targets);

  /** One level at each press. */
  const backOut = () => {
    if (parts.isCreating) parts.setCreating(false);
    else if (selection.ids.size > 0) selection.clear();
    else if (state.q !== "") change({ q: "" });
    else if (parts.isSearching) parts.setSearching(false);
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  };

  const act = (action: KeyAction) => {
    switch (action.kind) {
      case "escape":
        return backOut();
      case "move":
        return focus.move(action.delta);
      case "edge":
        return action.to === "first" ? focus.focusFirst() : focus.focusLast();
      case "open":
        return focused && host.open(issueHref(focused));
      case "openInNewTab":
        return focused && host.openInNewTab?.(issueHref(focused));
      case "toggleSelect":
        return focused && selection.toggle(focused.entityId);
      case "selectAll":
        return selection.selectAll();
      case "picker":
        return openProperty(action.field);
      case "dispatch":
        return dispatch();
      case "delete":
        return askDelete();
      case "create":
        return parts.create();
      case "search":
        return parts.search();
      case "filter":
        return parts.setFilterOpen(true);
      case "layout":
        return change({ layout: state.layout === "board" ? "list" : "board" });
      case "help":
        return parts.setLayer({ kind: "help" });
    }
  };
  return { act, backOut, openProperty, askDelete, dispatch };
}
