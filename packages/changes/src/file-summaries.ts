import type { FileChange, FileChangeFidelity } from "@quillmere/schema/file-changes.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { changeHunks } from "./change-hunks.ts";
import { countChangedLines } from "./line-diff.ts";

const WORST_FIRST: readonly FileChangeFidelity[] = ["binary", "truncated", "result_only", "full"];

export type LineCountState = "known" | "partial" | "unknown";

/** The tallies that say how much of the line counts is known; a missing one counts as 0. */
type Tallies = Partial<Pick<FileSummary, "edits" | "unknownEdits" | "failedEdits">>;

type LineDelta = Pick<LineTotals, "added" | "removed">;

export interface LineTotals {
  added: number;
  removed: number;
  edits: number;
  unknownEdits: number;
  failedEdits: number;
  state: LineCountState;
}

/** What a session did to each file, in the order in which it first touched them. */
export function accumulate(changes: readonly FileChange[]): FileSummary[] {
  const byPath = new Map<string, FileChange[]>();
  for (const change of changes) {
    const ofFile = byPath.get(change.path);
    if (ofFile) ofFile.push(change);
    else byPath.set(change.path, [change]);
  }
  return [...byPath].map(([path, ofFile]) => fileSummary(path, ofFile));
}

/** A file whose every edit failed is as it was. It is listed, and not counted. */
export const hasChanged = ({
  edits,
  failedEdits = 0,
}: Pick<Tallies, "failedEdits"> & { edits: number }) => edits > failedEdits;

function fileSummary(path: string, changes: FileChange[]): FileSummary {
  const count = (matches: (change: FileChange) => boolean) => changes.filter(matches).length;
  const deltas = changes.map(lineDelta);
  return {
    path,
    previousPath: changes.findLast((change) => change.previousPath)?.previousPath,
    kind: changes.at(-1)?.kind ?? "modified",
    fidelity:
      WORST_FIRST.find((fidelity) => changes.some((change) => change.fidelity === fidelity)) ??
      "full",
    added: deltas.reduce((sum, delta) => sum + delta.added, 0),
    removed: deltas.reduce((sum, delta) => sum + delta.removed, 0),
    edits: changes.length,
    truncatedEdits: count(({ fidelity }) => fidelity === "truncated"),
    binaryEdits: count(({ fidelity }) => fidelity === "binary"),
    unknownEdits: count(hasUnknownLines),
    failedEdits: count(({ outcome }) => outcome === "error"),
    pendingEdits: count(({ outcome }) => outcome === "pending"),
    changes,
  };
}

/** A session is added up anew with each of its events; an edit is compared once. */
const counted = new WeakMap<FileChange, LineDelta>();

/** A failed edit never happened. */
function lineDelta(change: FileChange): LineDelta {
  if (change.outcome === "error") return { added: 0, removed: 0 };
  if (change.lines) return change.lines;
  const delta = counted.get(change) ?? countChangedLines(changeHunks(change, 0));
  counted.set(change, delta);
  return delta;
}

function hasUnknownLines({ lines, outcome, fidelity }: FileChange): boolean {
  return !lines && outcome !== "error" && (fidelity === "truncated" || fidelity === "binary");
}

export function sessionLineTotals(
  files: readonly (Tallies & { added?: number; removed?: number })[],
): LineTotals {
  const sum = (field: Exclude<keyof LineTotals, "state">) =>
    files.reduce((total, file) => total + (file[field] ?? 0), 0);
  const totals = {
    added: sum("added"),
    removed: sum("removed"),
    edits: sum("edits"),
    unknownEdits: sum("unknownEdits"),
    failedEdits: sum("failedEdits"),
  };
  return { ...totals, state: lineCountState(totals) };
}

/** How much of the counts is known. An "unknown" count is never shown as zero. */
export function lineCountState(tallies: Tallies): LineCountState {
  const { edits = 0, unknownEdits = 0, failedEdits = 0 } = tallies;
  if (unknownEdits === 0) return "known";
  return edits - unknownEdits - failedEdits > 0 ? "partial" : "unknown";
}
