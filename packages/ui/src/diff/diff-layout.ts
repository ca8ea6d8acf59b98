import type { DiffHunk, DiffLine } from "@quillmere/changes/line-diff.ts";
import type { HunkPiece } from "./diff-pages.ts";
import { type SplitRow, toSplitRows } from "./split-rows.ts";

/** "whole": a created or deleted file, drawn as plain code. */
export type DiffLayout = "unified" | "split" | "whole";

export type DiffRow = { key: string } & (
  | { kind: "header"; hunk: DiffHunk }
  | { kind: "unified" | "whole"; line: DiffLine }
  | ({ kind: "split" } & SplitRow)
);

/** The rows of the first `shown` lines of some pieces. */
export function diffRows(
  pieces: readonly HunkPiece[],
  shown: number,
  layout: DiffLayout,
): DiffRow[] {
  let room = shown;
  return pieces.flatMap(({ hunk, lines, isFirst }, index): DiffRow[] => {
    const shownLines = lines.slice(0, room);
    room -= shownLines.length;
    if (shownLines.length === 0) return [];
    const rows = lineRows(shownLines, layout).map((row) => ({
      ...row,
      key: `${index} ${row.key}`,
    }));
    if (!isFirst || layout === "whole") return rows;
    return [{ kind: "header", key: `${index}`, hunk }, ...rows];
  });
}

function lineRows(lines: readonly DiffLine[], layout: DiffLayout): DiffRow[] {
  if (layout === "split") {
    return toSplitRows({ lines }).map((row) => ({
      kind: "split",
      key: `${keyOf(row.left)} ${keyOf(row.right)}`,
      ...row,
    }));
  }
  return lines.map((line) => ({ kind: layout, key: keyOf(line), line }));
}

/** The numbers of a line, which no other line of its hunk has. */
const keyOf = (line?: DiffLine) => `${line?.oldLine}:${line?.newLine}`;
