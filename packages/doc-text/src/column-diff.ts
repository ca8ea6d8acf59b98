import { fromDiff, fromWordDiff } from "./text-diffs.ts";
import { Composition, type TextOp } from "./text-operations.ts";

/** A cell with the bar before it; the bar that ends a row is one, too. */
const CELL = /\|(?:\\.|[^\\|])*/g;

/**
 * The operation for a step that only brings columns to a table, or takes some. Each cell comes or goes with its own
 * bar, so that two people who do this at once shift no other cell.
 */
export function fromColumnDiff(before: string, after: string): TextOp | undefined {
  const [start, end] = changedLines(before, after);
  const old = rowsOf(before.slice(start, end));
  const fresh = rowsOf(after.slice(start, after.length - before.length + end));
  const [width, newWidth] = [widthOf(old), widthOf(fresh)];
  if (old.length !== fresh.length || !width || !newWidth || width === newWidth) return undefined;
  const [gone, come] = [Math.max(0, width - newWidth), Math.max(0, newWidth - width)];
  const isSame = (column: number, newColumn: number) =>
    old.every((row, index) => wordsOf(row[column]) === wordsOf(fresh[index]?.[newColumn]));
  let first = 0;
  while (first < Math.min(width, newWidth) - 1 && isSame(first, first)) first += 1;
  for (let column = first; column < width - gone; column++) {
    if (!isSame(column + gone, column + come)) return undefined;
  }
  const op = new Composition();
  op.push(start);
  for (const [index, row] of old.entries()) {
    const newRow = fresh[index] ?? [];
    for (const [column, cell] of row.entries()) {
      if (column === first) op.push(newRow.slice(first, first + come).join(""));
      const isGone = first <= column && column < first + gone;
      const newCell = newRow[column < first ? column : column - gone + come] ?? "";
      if (isGone) op.push({ d: cell.length });
      else op.append(fromWordDiff(cell, newCell), cell.length);
    }
    // The line's end.
    op.push(1);
  }
  return op.finish();
}

/** The stretch of whole lines that differs, in the text before. */
function changedLines(before: string, after: string): [start: number, end: number] {
  let [start, end] = [0, 0];
  for (const part of fromDiff(before, after)) {
    if (typeof part === "number") start = part;
    else if (typeof part === "object") end = part.d;
  }
  const lineEnd = before.indexOf("\n", start + end);
  return [before.slice(0, start).lastIndexOf("\n") + 1, lineEnd < 0 ? before.length : lineEnd];
}

const rowsOf = (lines: string): string[][] =>
  lines.split("\n").map((line) => {
    const cells = line.match(CELL) ?? [];
    return cells.join("") === line ? cells : [];
  });

/** How many cells each row has; nothing where they differ. */
function widthOf(rows: readonly (readonly string[])[]): number | undefined {
  const width = rows[0]?.length;
  return rows.every((row) => row.length === width) ? width : undefined;
}

/** Without what only the spelling of a table has. */
const wordsOf = (cell = "") => cell.replaceAll(/[\s-]+/g, "");
