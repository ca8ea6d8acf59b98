import type { DecisionLog } from "@quillmere/schema/procedures/decisions.ts";
import { useState } from "react";
import { type KnowledgePane, paneAt } from "./knowledge-model.ts";
import type { KnowledgeFound } from "./search-view.tsx";

export interface PaneSources {
  /** What the link led to that opened the screen. */
  at?: string;
  /** The person went on from there to another pane. */
  onLeave: () => void;
  logs: readonly DecisionLog[];
  /** The answers to the last search. */
  found?: KnowledgeFound;
}

/** The pane on show: where a link or a search led last, or what the person chose since. */
export function useKnowledgePane({ at, onLeave, logs, found }: PaneSources) {
  const [pane, setPane] = useState<KnowledgePane>();
  const [lastAt, setLastAt] = useState(at);
  const [lastDocs, setLastDocs] = useState(found?.docs);
  // A new search; what teammates answer later belongs to the same one.
  if (found?.docs !== lastDocs) {
    setLastDocs(found?.docs);
    if (found) setPane({ kind: "search" });
  }
  if (at !== lastAt) {
    setLastAt(at);
    setPane(undefined);
  }
  // The log of a new entry may come only with the next read.
  const named = at && !pane ? paneAt(at, logs) : undefined;
  if (named) setPane(named);

  const open = (next: KnowledgePane) => {
    setPane(next);
    // The address that names nothing any more is this step's own, and leads nowhere.
    setLastAt(undefined);
    onLeave();
  };
  const isIndex = !pane || (pane.kind === "search" && !found);
  return { pane: isIndex ? ({ kind: "index" } as const) : pane, open };
}
