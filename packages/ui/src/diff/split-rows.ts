import type { DiffLine } from "@quillmere/changes/line-diff.ts";

/** One row of the side-by-side layout. Context stands on both sides. */
export interface SplitRow {
  left?: DiffLine;
  right?: DiffLine;
}

/** The rows of a hunk's lines. A replaced line shares its row with its replacement. */
export function toSplitRows({ lines }: { lines: readonly DiffLine[] }): SplitRow[] {
  const rows: SplitRow[][] = [];
  for (let start = 0; start < lines.length; ) {
    let end = start;
    while (end < lines.length && lines[end]?.kind !== "context") end += 1;
    rows.push(blockRows(lines.slice(start, end), start));
    const context = lines[end];
    if (context) rows.push([{ left: context, right: context }]);
    start = end + 1;
  }
  return rows.flat();
}

/** The rows of a run of changed lines; `start` is its place in the hunk, which `pair` counts from. */
function blockRows(block: readonly DiffLine[], start: number): SplitRow[] {
  const removed = block.filter(({ kind }) => kind === "remove");
  const added = block.filter(({ kind }) => kind === "add");
  const placeOf = new Map(added.map((line, index) => [line, index]));
  const rows: SplitRow[][] = [];
  let nextRemoved = 0;
  let nextAdded = 0;
  for (const [index, line] of removed.entries()) {
    const partner = line.pair === undefined ? undefined : block[line.pair - start];
    const place = partner && placeOf.get(partner);
    // A partner above the last pair would cross it.
    if (place === undefined || place < nextAdded) continue;
    rows.push(sideBySide(removed.slice(nextRemoved, index), added.slice(nextAdded, place)));
    rows.push([{ left: line, right: partner }]);
    nextRemoved = index + 1;
    nextAdded = place + 1;
  }
  rows.push(sideBySide(removed.slice(nextRemoved), added.slice(nextAdded)));
  return rows.flat();
}

function sideBySide(removed: readonly DiffLine[], added: readonly DiffLine[]): SplitRow[] {
  const longer = removed.length > added.length ? removed : added;
  return longer.map((_, index) => ({ left: removed[index], right: added[index] }));
}
