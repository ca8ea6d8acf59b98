import { changeHunks, lineNumbersKnown } from "@quillmere/changes/change-hunks.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { fidelityNote, noContentNote } from "./change-words.ts";
import { wholeFileOf } from "./file-diff-model.ts";

/** What the panel says and draws of one edit. */
export function changeBodyView(change: FileChange, unrecorded: boolean) {
  const hasFailed = change.outcome === "error";
  const captureNote = fidelityNote(change);
  const hunks = hasFailed ? [] : changeHunks(change, 3);
  return {
    captureNote,
    outcome: outcomeWords(change, unrecorded),
    hunks,
    lineNumbers: lineNumbersKnown(change),
    whole: wholeFileOf(change),
    note: hasFailed || hunks.length > 0 || captureNote ? undefined : noContentNote(change),
  };
}

function outcomeWords({ outcome }: FileChange, unrecorded: boolean): string | undefined {
  if (outcome === "error") return "Failed, not applied";
  if (outcome !== "pending") return undefined;
  return unrecorded ? "No result recorded" : "Not confirmed yet";
}
