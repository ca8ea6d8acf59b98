import { useStoredChoice } from "../live/use-stored-choice.ts";
import type { DiffMode } from "./diff-table.tsx";

const MODE_KEY = "quillmere.diff.mode";

/** The layout of a session's diffs: one choice for all its views, each of which has its own first. */
export function useDiffMode(first: DiffMode) {
  return useStoredChoice(MODE_KEY, first === "split" ? ["split", "unified"] : ["unified", "split"]);
}
