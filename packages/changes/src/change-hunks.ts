import type { FileChange, PatchHunk } from "@quillmere/schema/file-changes.ts";
import { type DiffHunk, type DiffLine, diffLines } from "./line-diff.ts";

/** The tool name of a change that was read from the working tree. */
export const WORKTREE_TOOL_NAME = "worktree";

/** The hunks to draw. A patch is authoritative; `context` matters only where there is none. */
export function changeHunks(change: FileChange, context = 3): DiffHunk[] {
  if (change.patch) return hunksFromPatch(change.patch);
  if (change.fidelity === "full" && change.old !== undefined) {
    return diffLines(change.old, change.new ?? "", context);
  }
  if (change.fidelity === "result_only" && change.new !== undefined) {
    return diffLines("", change.new, context);
  }
  return [];
}

function hunksFromPatch(patch: readonly PatchHunk[]): DiffHunk[] {
  return patch.map((hunk) => ({ ...hunk, lines: numberedLines(hunk) }));
}

function numberedLines(hunk: PatchHunk): DiffLine[] {
  const lines: DiffLine[] = [];
  let oldLine = hunk.oldStart;
  let newLine = hunk.newStart;
  for (const line of hunk.lines) {
    const text = line.slice(1);
    if (line.startsWith(" ")) {
      lines.push({ kind: "context", text, oldLine: oldLine++, newLine: newLine++ });
    } else if (line.startsWith("-")) {
      lines.push({ kind: "remove", text, oldLine: oldLine++, newLine: null });
    } else if (line.startsWith("+")) {
      lines.push({ kind: "add", text, oldLine: null, newLine: newLine++ });
    }
  }
  return lines;
}

/** Whether a patch holds the lines that its headers promise. Others are not trusted anywhere. */
export function isConsistent(patch: readonly PatchHunk[]): boolean {
  return (
    patch.length > 0 &&
    patch.every(({ oldLines, newLines, lines }) => {
      const count = (mark: string) => lines.filter((line) => line.startsWith(mark)).length;
      const context = count(" ");
      return count("-") + context === oldLines && count("+") + context === newLines;
    })
  );
}

/**
 * Whether the numbers of a change's hunks are positions in the file. Those of a replaced excerpt
 * count from its own top and are never shown.
 */
export function lineNumbersKnown(change: FileChange): boolean {
  const isExcerpt = change.fidelity === "full" && change.old !== undefined && !change.patch;
  return !isExcerpt || change.toolName === WORKTREE_TOOL_NAME;
}
