import { useEffect, useRef } from "react";
import type { Spot } from "../menus/popover.tsx";
import { useScrollFocused } from "../screen/list-keys.ts";
import type { IssueViewState } from "./issue-view-state.ts";

const focusedRow = () => document.querySelector("[data-issue][data-focused]");

/** Keeps the row that the keys stand on in sight. */
export function useFocusedRowInSight(focusedId: string | undefined, state: IssueViewState): void {
  useScrollFocused(focusedId);
  // Another search, filter or layout moves the rows: nobody changes an issue that is out of sight.
  const lookedAt = useRef(state);
  useEffect(() => {
    if (lookedAt.current !== state) focusedRow()?.scrollIntoView({ block: "nearest" });
    lookedAt.current = state;
  }, [state]);
}

/** Where a menu opens that a key asked for. */
export function besideFocusedRow(): Spot {
  const row = focusedRow()?.getBoundingClientRect();
  return row ? { x: row.left + 56, y: row.bottom + 4 } : { x: 96, y: 96 };
}
