import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { useCallback, useState } from "react";

interface Selection {
  ids: ReadonlySet<string>;
  /** The row that was toggled last: a range begins there. */
  from?: string;
}

const NOTHING: Selection = { ids: new Set() };

/** The issues that a change is for. They stay selected when a filter hides them. */
export function useIssueSelection(walk: readonly IssueRow[], focusedId: string | undefined) {
  const [{ ids, from }, setSelection] = useState(NOTHING);
  const toggle = useCallback((id: string) => {
    setSelection(({ ids: before }) => {
      const next = new Set(before);
      if (!next.delete(id)) next.add(id);
      return { ids: next, from: id };
    });
  }, []);
  return {
    ids,
    toggle,
    /** Adds every row between the last toggled one and this one. */
    extendTo: (id: string) => {
      const placeOf = (one: string | undefined) => walk.findIndex((row) => row.entityId === one);
      // The row that was toggled last may be filtered out by now.
      const start = placeOf(from) < 0 ? placeOf(focusedId) : placeOf(from);
      const end = placeOf(id);
      const range = walk.slice(Math.min(start, end), Math.max(start, end) + 1);
      setSelection({ ids: new Set([...ids, ...range.map((row) => row.entityId)]), from: id });
    },
    selectAll: () => setSelection({ ids: new Set(walk.map((row) => row.entityId)), from }),
    drop: (gone: readonly string[]) =>
      setSelection({ ids: new Set([...ids].filter((id) => !gone.includes(id))), from }),
    clear: () => setSelection(NOTHING),
  };
}
