import type { DecisionLog } from "@quillmere/schema/procedures/decisions.ts";
import type { RecallResult } from "@quillmere/schema/procedures/memory.ts";
import { useState } from "react";
import { usePageHash, writePageHash } from "../links/page-hash.ts";
import { hashFor, type KnowledgePane, paneAt } from "./knowledge-model.ts";

export interface PaneSources {
  logs: readonly DecisionLog[];
  /** What the last search found in memory. */
  results?: readonly RecallResult[];
  /** The team and the project that the screen was opened on. */
  team?: string;
  project?: string;
  initialView?: "index" | "logs" | "memory";
  /** Keeps the open pane behind the "#" of the page's own address. */
  syncHash?: boolean;
  /** Without it, for an app that has addresses of its own: what stands behind the "#" there. */
  at?: string;
  /** The person went to another pane: what stands there from now on, with its "#". */
  onMove?: (hash: string) => void;
}

const INDEX: KnowledgePane = { kind: "index" };

/** The pane on show: where a link or a search led last, or what the person chose since. */
export function useKnowledgePane(sources: PaneSources) {
  const { logs, results, team, project, initialView = "index", syncHash = true } = sources;
  const pageHash = usePageHash();
  const at = (syncHash ? pageHash : sources.at) ?? "";
  const onMove = syncHash ? writePageHash : sources.onMove;
  const isOnPlace = Boolean(team ?? project);
  const [pane, setPane] = useState<KnowledgePane>({
    kind: results ? "search" : isOnPlace ? "index" : initialView,
  });
  /** The last address that led somewhere. */
  const [reached, setReached] = useState("");

  useChange(`${team} ${project}`, () => {
    if (isOnPlace) setPane(INDEX);
  });
  useChange(results, () => {
    if (results) setPane({ kind: "search" });
  });
  if (at !== reached) {
    // The log of a new entry may come only with the next read.
    const named = at ? paneAt(at, logs) : INDEX;
    if (named) {
      setReached(at);
      setPane(named);
    }
  }

  const open = (next: KnowledgePane) => {
    setPane(next);
    setReached(at);
    onMove?.(hashFor(next));
  };
  return { pane: pane.kind === "search" && !results ? INDEX : pane, open };
}

/** Acts while rendering, so that nothing is drawn for the value before. */
function useChange(value: unknown, act: () => void): void {
  const [last, setLast] = useState(value);
  if (value === last) return;
  setLast(value);
  act();
}
