import type { DiffHunk, DiffLine } from "@quillmere/changes/line-diff.ts";

/** How many lines one press of the button under a diff adds. */
export const PAGE = 300;

/** A section ends behind this many lines, as soon as it can. */
const SECTION_LINES = 40;

/** A longer run of changed lines is a section of its own. */
export const LONG_RUN = 500;

/** Lines of a hunk, under its header when they are the first. */
export interface HunkPiece {
  hunk: DiffHunk;
  lines: DiffLine[];
  isFirst: boolean;
}

/**
 * A stretch of a diff that can be marked and laid out without the rest: no run of changed lines
 * goes on in another one.
 */
export interface DiffSection {
  /** Lines of the diff above it. */
  start: number;
  length: number;
  pieces: HunkPiece[];
}

export function diffSections(hunks: readonly DiffHunk[]): DiffSection[] {
  const sections: DiffSection[] = [];
  let start = 0;
  for (const hunk of hunks) {
    for (const [index, run] of runsOf(hunk.lines).entries()) {
      let section = sections.at(-1);
      if (!section || section.length >= SECTION_LINES || run.length > LONG_RUN) {
        section = { start, length: 0, pieces: [] };
        sections.push(section);
      }
      const piece = section.pieces.at(-1);
      if (piece?.hunk === hunk) piece.lines.push(...run);
      else section.pieces.push({ hunk, lines: run, isFirst: index === 0 });
      section.length += run.length;
      start += run.length;
    }
  }
  return sections;
}

/** Each line of context by itself, and the changed lines between them together. */
function runsOf(lines: readonly DiffLine[]): DiffLine[][] {
  const runs: DiffLine[][] = [];
  for (const [index, line] of lines.entries()) {
    const goesOn = line.kind !== "context" && index > 0 && lines[index - 1]?.kind !== "context";
    if (goesOn) runs.at(-1)?.push(line);
    else runs.push([line]);
  }
  return runs;
}

/** The number of diff lines, of every kind. */
export function lineCount(hunks: readonly DiffHunk[]): number {
  return hunks.reduce((sum, { lines }) => sum + lines.length, 0);
}

/** The words on the button that shows more. Its last press shows the rest. */
export function showMoreLabel(hidden: number, total: number, page = PAGE): string {
  return hidden <= page ? `Show all ${linesLabel(total)}` : `Show ${page} more ${noun(page)}`;
}

/** "1,234 lines". */
export function linesLabel(count: number): string {
  return `${count.toLocaleString("en-US")} ${noun(count)}`;
}

const noun = (count: number) => (count === 1 ? "line" : "lines");

export type WholeFile = "created" | "deleted";

/** Whether the hunks are one whole file, as the caller thinks: only lines of that kind. */
export function isWholeFile(hunks: readonly DiffHunk[], whole: WholeFile | undefined): boolean {
  const kind = whole === "created" ? "add" : "remove";
  return (
    whole !== undefined &&
    hunks.length > 0 &&
    hunks.every(({ lines }) => lines.every((line) => line.kind === kind))
  );
}

/** Digits of the largest line number, at least 3, so that short files keep one measure. */
export function numberDigits(hunks: readonly DiffHunk[]): number {
  const ends = hunks.map((hunk) =>
    Math.max(hunk.oldStart + hunk.oldLines, hunk.newStart + hunk.newLines),
  );
  const largest = ends.reduce((one, other) => Math.max(one, other), 1) - 1;
  return Math.max(3, String(largest).length);
}
