import type { WordPart } from "./word-changes.ts";

/** Stands behind each cell of a table, so that no change reaches from one into the next. */
const CELL_END = "\u{1F}";
/** A line break in a cell: a row has one line. */
const CELL_BREAK = "\u{2028}";

/** A table's row in a text that is compared. */
export const comparedRow = (cells: readonly string[]) =>
  cells.map((cell) => cell.replaceAll("\n", CELL_BREAK) + CELL_END).join("\t");

/** Lines of text, or a table with what is in the cells of each row. */
export type ChangedBlock =
  { kind: "lines"; parts: WordPart[] } | { kind: "table"; rows: WordPart[][][] };

/** The changes in a text, with its tables apart. */
export function changedBlocks(parts: readonly WordPart[]): ChangedBlock[] {
  const blocks: ChangedBlock[] = [];
  for (const line of cutBehind("\n", parts)) {
    const last = blocks.at(-1);
    if (!line.some(({ text }) => text.includes(CELL_END))) {
      if (last?.kind === "lines") last.parts.push(...line);
      else blocks.push({ kind: "lines", parts: line });
      continue;
    }
    const cells = cutBehind(CELL_END, line).filter((cell) => cell.some(({ text }) => text.trim()));
    const row = cells.map((cell) => cell.flatMap(withoutMarks));
    if (last?.kind === "table") last.rows.push(row);
    else blocks.push({ kind: "table", rows: [row] });
  }
  return blocks;
}

function cutBehind(mark: string, parts: readonly WordPart[]): WordPart[][] {
  const pieces: WordPart[][] = [];
  let isEnd = true;
  for (const { kind, text } of parts) {
    for (const piece of text.split(new RegExp(`(?<=${mark})`))) {
      if (isEnd) pieces.push([]);
      pieces.at(-1)?.push({ kind, text: piece });
      isEnd = piece.endsWith(mark);
    }
  }
  return pieces;
}

function withoutMarks({ kind, text }: WordPart): WordPart[] {
  const words = text
    .replaceAll(CELL_END, "")
    .replaceAll(/[\t\n]/g, "")
    .replaceAll(CELL_BREAK, "\n");
  return words ? [{ kind, text: words }] : [];
}
