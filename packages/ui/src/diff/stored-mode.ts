import type { DiffMode } from "./diff-table.tsx";

const KEY = "quillmere.conversation.diffMode";

/** The layout that the person chose last. A store that fails only forgets it. */
export function readStoredMode(): DiffMode {
  try {
    return localStorage.getItem(KEY) === "split" ? "split" : "unified";
  } catch {
    return "unified";
  }
}

export function storeMode(mode: DiffMode): void {
  try {
    localStorage.setItem(KEY, mode);
  } catch {
    // The choice holds until the panel goes.
  }
}
