import { fromDiff, stretchOf } from "./text-diffs.ts";
import { Composition, type TextOp } from "./text-operations.ts";

/** A cell with the bar before it; the bar that ends a row is one, too. */
const CELL = /\|(?:\\.|[^\\|])*/g;

/** From the column `first` on, so many go and so many come. */
interface ColumnStep {
  first: number;
  gone: number;
  come: number;
}

type Rows = readonly (readonly string[])[];

/**
 * The operation for a step that only brings columns to a table, or takes some. Each cell comes or goes with its own
 * bar, so that two people who do this at once shift no other cell.
 */
export function fromColumnDiff(before: string, after: string): TextOp | undefined {
  const [start, end] = changedLines(before, after);
  const old = rowsOf(before.slice(start, end));
  const fresh = rowsOf(after.slice(start, after.length - before.length + end));
  const step = columnStep(old, fresh);
  if (!step) return undefined;
  const op = new Composition();
  op.push(start);
  for (const [index, row] of old.entries()) {
    const gone = row.slice(step.first, step.first + step.gone).join("").length;
    op.push(row.slice(0, step.first).join("").length);
    op.push(newCells(fresh[index], step));
    op.push({ d: gone });
    // With the line's end.
    op.push(row.slice(step.first + step.gone).join("").length + 1);
  }
  return op.finish();
}

/**
 * A table in which an edit has turned `base` into `next`, where `source` spells it otherwise: only the columns that
 * come are spelled as in `next`. Nothing when the edit does more than bring or take columns.
 */
export function withColumns(source: string, base: string, next: string): string | undefined {
  const [rows, old, fresh] = [rowsOf(source), rowsOf(base), rowsOf(next)];
  const step = columnStep(old, fresh);
  if (!step || rows.length !== old.length || widthOf(rows) !== widthOf(old)) return undefined;
  return rows
    .map((row, index) =>
      row.toSpliced(step.first, step.gone, newCells(fresh[index], step)).join(""),
    )
    .join("\n");
}

function columnStep(old: Rows, fresh: Rows): ColumnStep | undefined {
  const [width, newWidth] = [widthOf(old), widthOf(fresh)];
  if (old.length !== fresh.length || !width || !newWidth || width === newWidth) return undefined;
  const [gone, come] = [Math.max(0, width - newWidth), Math.max(0, newWidth - width)];
  const isSame = (column: number, newColumn: number) =>
    old.every((row, index) => row[column] === fresh[index]?.[newColumn]);
  let first = 0;
  while (first < Math.min(width, newWidth) - 1 && isSame(first, first)) first += 1;
  for (let column = first; column < width - gone; column++) {
    if (!isSame(column + gone, column + come)) return undefined;
  }
  return { first, gone, come };
}

const newCells = (row: readonly string[] = [], { first, come }: ColumnStep) =>
  row.slice(first, first + come).join("");

/** The stretch of whole lines that differs, in the text before. */
function changedLines(before: string, after: string): [start: number, end: number] {
  const { start, gone } = stretchOf(fromDiff(before, after));
  const lineEnd = before.indexOf("\n", start + gone);
  return [before.slice(0, start).lastIndexOf("\n") + 1, lineEnd < 0 ? before.length : lineEnd];
}

const rowsOf = (lines: string): Rows =>
  lines.split("\n").map((line) => {
    const cells = line.match(CELL) ?? [];
    return cells.join("") === line ? cells : [];
  });

/** How many cells each row has; nothing where they differ. */
function widthOf(rows: Rows): number | undefined {
  const width = rows[0]?.length;
  return rows.every((row) => row.length === width) ? width : undefined;
}
