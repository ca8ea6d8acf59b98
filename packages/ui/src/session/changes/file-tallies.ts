import { changeHunks } from "@quillmere/changes/change-hunks.ts";
import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { lineCount } from "../../diff/diff-pages.ts";
import type { ReportedFile } from "./changes-client.ts";

function binaryCount({ binaryEdits, fidelity, edits }: ReportedFile): number {
  return binaryEdits ?? (fidelity === "binary" ? edits : 0);
}

/** With every tally. A count that nobody told is taken for unknown rather than for 0 lines. */
export function withUnknownTally(file: ReportedFile): FileSummary {
  const { edits, truncatedEdits, failedEdits = 0, pendingEdits = 0 } = file;
  const binaryEdits = binaryCount(file);
  const unknownEdits = file.unknownEdits ?? Math.min(edits, truncatedEdits + binaryEdits);
  return { ...file, binaryEdits, unknownEdits, failedEdits, pendingEdits };
}

/** Stands where a file's counts would, when those are unknown. */
export function unknownNote(file: FileSummary): "binary" | "truncated" | undefined {
  if (lineCountState(file) !== "unknown") return undefined;
  return file.binaryEdits > 0 && file.truncatedEdits === 0 ? "binary" : "truncated";
}

/** The lines that a file's diffs take on the screen. */
export function fileLines({ changes }: Pick<FileSummary, "changes">): number {
  return changes.reduce((sum, change) => sum + changeLines(change), 0);
}

function changeLines(change: FileChange): number {
  const isWholeText = change.fidelity === "result_only" && !change.patch;
  if (isWholeText && change.new !== undefined) return change.new.split("\n").length;
  return lineCount(changeHunks(change, 3));
}
