import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { useCallback, useEffect, useState } from "react";
import { useVisit } from "../screen/visit.ts";

/**
 * The row that the keys stand on. It stays on its issue when the list changes its order; once the
 * issue leaves the list, the one that took its place has it.
 */
export function useIssueFocus(walk: readonly IssueRow[]) {
  const visit = useVisit();
  const [focus, setFocus] = useState<{ id?: string | undefined; index: number }>({
    id: visit.focusedId,
    index: visit.focusedIndex ?? 0,
  });
  useEffect(() => {
    visit.focusedId = focus.id;
    visit.focusedIndex = focus.index;
  }, [visit, focus]);
  const clamped = (place: number) => Math.max(0, Math.min(place, walk.length - 1));
  const found = walk.findIndex(({ entityId }) => entityId === focus.id);
  const index = found === -1 ? clamped(focus.index) : found;
  const focused = walk[index];
  if (focused && (focused.entityId !== focus.id || index !== focus.index)) {
    setFocus({ id: focused.entityId, index });
  }
  const focusAt = (place: number) =>
    setFocus({ id: walk[clamped(place)]?.entityId, index: clamped(place) });
  return {
    focused,
    move: (delta: number) => focusAt(index + delta),
    focusLast: () => focusAt(walk.length - 1),
    /** Also the first of the rows that are about to come. */
    focusFirst: useCallback(() => setFocus({ index: 0 }), []),
    focusOn: useCallback((id: string) => setFocus(({ index: at }) => ({ id, index: at })), []),
  };
}
