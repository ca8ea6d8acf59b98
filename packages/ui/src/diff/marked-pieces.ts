import { intraline } from "@quillmere/changes/intraline.ts";
import type { DiffLine } from "@quillmere/changes/line-diff.ts";
import { type DiffSection, type HunkPiece, LONG_RUN } from "./diff-pages.ts";

/**
 * A section's lines with their changed words, as `intraline` marks them. It compares a long run only
 * line by line, and only when as many lines went as came: so each two of them can wait until one is
 * drawn, in place of all thousands at once.
 */
export function markedPieces({ length, pieces }: DiffSection): HunkPiece[] {
  return length > LONG_RUN ? pieces.map(markedLater) : intraline(pieces);
}

function markedLater(piece: HunkPiece): HunkPiece {
  const removed = piece.lines.filter(({ kind }) => kind === "remove");
  const added = piece.lines.filter(({ kind }) => kind === "add");
  if (removed.length !== added.length) return piece;
  const marked = new Map(removed.flatMap((old, index) => comparedLater(old, added[index] ?? old)));
  return { ...piece, lines: piece.lines.map((line) => marked.get(line) ?? line) };
}

/** Two lines, each with the one to draw in its place. */
function comparedLater(old: DiffLine, fresh: DiffLine): [DiffLine, DiffLine][] {
  let marked: DiffLine[] | undefined;
  return [old, fresh].map((line, index) => [
    line,
    {
      ...line,
      get spans() {
        marked ??= intraline([{ lines: [old, fresh] }]).flatMap(({ lines }) => lines);
        return marked[index]?.spans;
      },
    },
  ]);
}
