import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { plural } from "@quillmere/schema/words.ts";
import { agentLabel } from "../../diff/change-words.ts";
import type { ChangesAnswer, ChangesView } from "./changes-client.ts";

/** Every sentence that a person reads about all that a session changed. */

export const LOAD_FAILED = "Couldn’t load this session’s changes. The stream above is still live.";
export const ALL_UNDONE =
  "Every file is back the way it was before this session. Switch to By turn to see what changed along the way.";

export function nothingChangedNote({ agent, harnessReportsEdits }: ChangesAnswer): string {
  return harnessReportsEdits
    ? "No file changes captured yet. Edits appear here as the session makes them."
    : `${agentLabel(agent ?? undefined)} sessions don't record file edits, so there's nothing to show here. That's the capture, not the work.`;
}

/** Where the changes were read from; none when the answer does not say. */
export function sourceNote(answer: ChangesAnswer, view: ChangesView): string | undefined {
  const { gitRecords, netGaps = 0 } = answer;
  if (gitRecords === undefined) return undefined;
  if (gitRecords === 0) {
    return "Read from the edits the agent reported: git recorded no turns for this session.";
  }
  const source =
    view === "turns"
      ? "Each turn's changes, read from git as the turn ended."
      : "Each file before this session against now, read from git. Changes later undone don't appear.";
  if (netGaps === 0) return source;
  return `${source} Some turns weren't recorded, so changes made in them may be missing.`;
}

/** The edits that a partial total leaves out. */
export function uncountedEdits(unknown: number, binary: number): string {
  if (binary === 0) return plural(unknown, "truncated edit");
  if (binary >= unknown) return plural(unknown, "binary edit");
  return `${plural(unknown, "edit")} with unknown line counts`;
}

/** Edits that did not land, or may not have. */
export function outcomeNote({ failedEdits, pendingEdits }: ChangesAnswer): string | undefined {
  const failed =
    failedEdits === 1
      ? "1 edit failed and isn't counted above."
      : `${failedEdits} edits failed and aren't counted above.`;
  const pending =
    pendingEdits === 1
      ? "1 edit hasn't been confirmed yet, counted provisionally."
      : `${pendingEdits} edits haven't been confirmed yet, counted provisionally.`;
  const notes = [failedEdits > 0 && failed, pendingEdits > 0 && pending].filter(Boolean);
  return notes.join(" ") || undefined;
}

export function truncatedNote(edits: number): string | undefined {
  if (edits === 0) return undefined;
  return edits === 1
    ? "1 edit was truncated at capture, so its lines aren't counted and there’s no diff to show for it."
    : `${edits} edits were truncated at capture, so their lines aren't counted and there’s no diff to show for them.`;
}

/** What was left out because an answer has its limits. */
export function omittedNote({ omittedFiles, omittedEdits }: ChangesAnswer): string | undefined {
  if (omittedFiles > 0) {
    return `${plural(omittedFiles, "more file")} not shown. This session changed more than one view can carry.`;
  }
  if (omittedEdits === 0) return undefined;
  return `${plural(omittedEdits, "edit")} not shown here yet: open a file to load its diffs. The counts include them.`;
}

/** For an open file of which not every edit came. */
export function notShownNote(file: FileSummary): string | undefined {
  const missing = file.edits - file.changes.length;
  if (missing <= 0) return undefined;
  const verb = missing === 1 ? "is" : "are";
  const which =
    file.changes.length === 0
      ? `This file's ${plural(missing, "edit")}`
      : `${plural(missing, "edit")} to this file`;
  const note = `${which} ${verb} too large to show in this view.`;
  if (lineCountState(file) === "unknown") return note;
  return `${note} The counts above include ${missing === 1 ? "it" : "them"}.`;
}

/** What a file's line says beside its counts. */
export interface FileFacts {
  binary?: string;
  edits?: string;
  warnings: string[];
}

export function fileFacts(file: FileSummary, showsEdits: boolean): FileFacts {
  const { edits, binaryEdits, truncatedEdits, failedEdits, pendingEdits } = file;
  const some = (count: number, word: string) => (count === edits ? word : `${count} ${word}`);
  return {
    binary: binaryEdits > 0 ? some(binaryEdits, "binary") : undefined,
    edits: showsEdits ? plural(edits, "edit") : undefined,
    warnings: [
      truncatedEdits > 0 && some(truncatedEdits, "truncated"),
      failedEdits > 0 && `${plural(failedEdits, "edit")} failed, not counted`,
      pendingEdits > 0 && `${plural(pendingEdits, "edit")} unconfirmed`,
    ].filter((warning) => warning !== false),
  };
}
