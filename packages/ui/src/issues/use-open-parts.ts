import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { useCallback, useRef, useState } from "react";
import { useShellCommand } from "../keyboard/shell-command.ts";
import type { Spot } from "../menus/popover.tsx";
import type { PropertyField } from "./issue-keys.ts";
import { useNewIssueEvent } from "./new-issue-event.ts";

/** What lies over the list. */
export type Layer =
  | { kind: "property"; field: PropertyField; at: Spot }
  | { kind: "delete"; issues: readonly IssueRow[] }
  | { kind: "help" };

export type OpenParts = ReturnType<typeof useOpenParts>;

/** What of a list of issues comes and goes: the row of a new one, the search, the filters, a layer. */
export function useOpenParts(atFirst: { isCreating: boolean; isSearching: boolean }) {
  const [layer, setLayer] = useState<Layer>();
  const [isCreating, setCreating] = useState(atFirst.isCreating);
  const [isSearching, setSearching] = useState(atFirst.isSearching);
  const [isFilterOpen, setFilterOpen] = useState(false);
  const titleField = useRef<HTMLInputElement>(null);
  const searchField = useRef<HTMLInputElement>(null);
  const create = useCallback(() => {
    setCreating(true);
    titleField.current?.focus();
  }, []);
  const search = useCallback(() => {
    setSearching(true);
    searchField.current?.focus();
  }, []);
  useShellCommand("new-issue", create);
  useNewIssueEvent(create);
  useShellCommand("find", search);
  return {
    layer,
    setLayer,
    isCreating,
    setCreating,
    titleField,
    /** Begins a new issue, or goes on with the one that is begun. */
    create,
    isSearching,
    setSearching,
    searchField,
    search,
    isFilterOpen,
    setFilterOpen,
  };
}
