import { changeHunks, lineNumbersKnown } from "@quillmere/changes/change-hunks.ts";
import type { DiffHunk, LineCounts } from "@quillmere/changes/line-diff.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import {
  basisNote,
  changeSummaryLabel,
  countsFor,
  fidelityNote,
  noContentNote,
} from "./change-words.ts";
import type { WholeFile } from "./diff-pages.ts";
import { displayPath } from "./display-path.ts";

/** The call behind an edit. "unrecorded": the session ended without a result for it. */
export interface EditTool {
  status: "ok" | "error" | "pending" | "unrecorded";
  input?: unknown;
  resultContent?: string;
}

/** What is drawn of one edit. One that failed is never drawn as changed. */
export interface FileDiffView {
  hasFailed: boolean;
  /** "failed", "pending" or "no result". */
  outcomeWord?: string;
  /** "truncated" or "binary". */
  captureWord?: string;
  /** Why there is less than the whole edit. */
  captureNote?: string;
  counts?: LineCounts;
  /** Sentences above the diff. */
  notes: string[];
  /** What the tool said when it failed. */
  error?: string;
  hunks: DiffHunk[];
  lineNumbers: boolean;
  /** A whole file is drawn as code, not as a slab of signs. */
  whole?: WholeFile;
}

const PENDING = {
  pending: {
    word: "pending",
    note: "Proposed, not yet confirmed: the tool hasn't returned a result.",
  },
  unrecorded: {
    word: "no result",
    note: "No result was recorded for this edit. Check the file to see whether it landed.",
  },
} as const;

export function fileDiffView(change: FileChange, tool?: EditTool): FileDiffView {
  const status = tool?.status ?? "ok";
  const hasFailed = status === "error";
  const pending = status === "pending" || status === "unrecorded" ? PENDING[status] : undefined;
  const captureNote = fidelityNote(change);
  const counts = hasFailed ? undefined : countsFor(change);
  const hunks = hasFailed ? [] : changeHunks(change, 3);
  const isBare = !hasFailed && hunks.length === 0 && !captureNote && !counts;
  return {
    hasFailed,
    outcomeWord: hasFailed ? "failed" : pending?.word,
    captureWord:
      change.fidelity === "truncated" || change.fidelity === "binary" ? change.fidelity : undefined,
    captureNote,
    counts,
    notes: [
      hasFailed ? "Edit failed, not applied." : pending?.note,
      basisNote(change),
      isBare ? noContentNote(change) : undefined,
    ].filter((note) => note !== undefined),
    error: hasFailed ? tool?.resultContent || undefined : undefined,
    hunks,
    lineNumbers: lineNumbersKnown(change),
    whole: wholeFileOf(change),
  };
}

export function wholeFileOf({ kind }: FileChange): WholeFile | undefined {
  return kind === "created" || kind === "deleted" ? kind : undefined;
}

/** The change's label with paths as a reader sees them, and with their long forms. */
export function shownLabel(
  change: FileChange,
  root: string | null,
): { label: string; full: string } {
  const path = displayPath(change.path, root);
  const previous = displayPath(change.previousPath ?? "", root);
  return {
    label: changeSummaryLabel({ ...change, path: path.text, previousPath: previous.text }),
    full: changeSummaryLabel({ ...change, path: path.full, previousPath: previous.full }),
  };
}
