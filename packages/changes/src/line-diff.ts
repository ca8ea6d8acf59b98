import { lcsSteps, type Step } from "./lcs.ts";

/** Two stretches that would need a larger table are drawn as one replaced block. */
const LCS_CELL_BUDGET = 4_000_000;
const DEFAULT_CONTEXT = 3;

/** A run of characters of one line. The spans of a line, joined, give its text. */
export interface IntralineSpan {
  text: string;
  changed: boolean;
}

export interface DiffLine {
  kind: "context" | "remove" | "add";
  text: string;
  /** Line number in the old text, from 1; null on an added line. */
  oldLine: number | null;
  /** Line number in the new text, from 1; null on a removed line. */
  newLine: number | null;
  spans?: IntralineSpan[];
  /** Index, among the lines of the same hunk, of the line that this one replaces or is replaced by. */
  pair?: number;
}

export interface DiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  lines: DiffLine[];
}

export interface LineCounts {
  added: number;
  removed: number;
}

/** The hunks that turn one text into the other. Line endings alone are no change. */
export function diffLines(before: string, after: string, context = DEFAULT_CONTEXT): DiffHunk[] {
  const old = toLines(before);
  const fresh = toLines(after);
  const [start, end] = commonEnds(old, fresh);
  const first = Math.max(0, start - context);
  const steps = [
    ...old.slice(first, start).map(() => "both" as const),
    ...stepsBetween(old, fresh, start, end),
    ...old.slice(old.length - end, old.length - end + context).map(() => "both" as const),
  ];
  const lines = numberedLines(steps, old, fresh, first);
  return groupChanges(lines, context).map(([from, to]) =>
    hunkOf(lines.slice(Math.max(0, from - context), to + context + 1)),
  );
}

function toLines(text: string): string[] {
  if (text === "") return [];
  const unified = text.includes("\r\n") ? text.replaceAll("\r\n", "\n") : text;
  return (unified.endsWith("\n") ? unified.slice(0, -1) : unified).split("\n");
}

/** How many items two lists share at their start, and how many of the rest at their end. */
export function commonEnds(a: readonly string[], b: readonly string[]): [number, number] {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a[start] === b[start]) start += 1;
  let end = 0;
  while (end < shorter - start && a[a.length - 1 - end] === b[b.length - 1 - end]) end += 1;
  return [start, end];
}

/** The walk over what two lists do not share at their ends. */
function stepsBetween(old: string[], fresh: string[], start: number, end: number): Step[] {
  const removed = old.slice(start, old.length - end);
  const added = fresh.slice(start, fresh.length - end);
  const cells = removed.length * added.length;
  if (cells > 0 && cells <= LCS_CELL_BUDGET) return lcsSteps(removed, added);
  return [...removed.map(() => "old" as const), ...added.map(() => "new" as const)];
}

/** The lines of a walk that begins behind the first `passed` lines of both texts. */
function numberedLines(
  steps: readonly Step[],
  old: readonly string[],
  fresh: readonly string[],
  passed: number,
): DiffLine[] {
  let i = passed;
  let j = passed;
  return steps.map((step) => {
    if (step === "new") return { kind: "add", text: fresh[j] ?? "", oldLine: null, newLine: ++j };
    const text = old[i] ?? "";
    if (step === "old") return { kind: "remove", text, oldLine: ++i, newLine: null };
    return { kind: "context", text, oldLine: ++i, newLine: ++j };
  });
}

/** First and last changed line of each hunk. Changes whose context would touch share one. */
function groupChanges(lines: readonly DiffLine[], context: number): [number, number][] {
  const groups: [number, number][] = [];
  for (const [index, { kind }] of lines.entries()) {
    if (kind === "context") continue;
    const group = groups.at(-1);
    if (group && index - group[1] - 1 <= 2 * context) group[1] = index;
    else groups.push([index, index]);
  }
  return groups;
}

function hunkOf(lines: DiffLine[]): DiffHunk {
  const { added, removed } = countChangedLines([{ lines }]);
  return {
    oldStart: lines.find(({ oldLine }) => oldLine !== null)?.oldLine ?? 0,
    oldLines: lines.length - added,
    newStart: lines.find(({ newLine }) => newLine !== null)?.newLine ?? 0,
    newLines: lines.length - removed,
    lines,
  };
}

export function countChangedLines(hunks: readonly Pick<DiffHunk, "lines">[]): LineCounts {
  const counts = { added: 0, removed: 0 };
  for (const { lines } of hunks) {
    for (const { kind } of lines) {
      if (kind === "add") counts.added += 1;
      else if (kind === "remove") counts.removed += 1;
    }
  }
  return counts;
}

/** A hunk's place in words: "Lines 652 to 657", "Removed at line 40". */
export function hunkLabel(hunk: DiffHunk): string {
  if (hunk.newLines === 0) return `Removed at ${lineRange(hunk.oldStart, hunk.oldLines)}`;
  return lineRange(hunk.newStart, hunk.newLines).replace("l", "L");
}

function lineRange(start: number, count: number): string {
  return count <= 1 ? `line ${start}` : `lines ${start} to ${start + count - 1}`;
}
