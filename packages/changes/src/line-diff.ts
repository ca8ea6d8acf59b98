import { lcsSteps } from "./lcs.ts";

/** Two middles that would need a larger table are drawn as one replaced block. */
const LCS_CELL_BUDGET = 4_000_000;
const DEFAULT_CONTEXT = 3;

export interface LineOp {
  kind: "context" | "remove" | "add";
  text: string;
}

/** A run of characters of one line. The spans of a line, joined, give its text. */
export interface IntralineSpan {
  text: string;
  changed: boolean;
}

export interface DiffLine extends LineOp {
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

/** The hunks that turn one text into the other. Line endings alone are no change. */
export function diffLines(before: string, after: string, context = DEFAULT_CONTEXT): DiffHunk[] {
  const ops = lcsOps(toLines(before), toLines(after));
  const passed = { old: 0, new: 0 };
  let next = 0;
  return groupChanges(ops, context).map(([first, last]) => {
    const start = Math.max(0, first - context);
    for (const { kind } of ops.slice(next, start)) {
      if (kind !== "add") passed.old += 1;
      if (kind !== "remove") passed.new += 1;
    }
    next = last + context + 1;
    return hunkOf(
      ops.slice(start, next).map(({ kind, text }) => ({
        kind,
        text,
        oldLine: kind === "add" ? null : ++passed.old,
        newLine: kind === "remove" ? null : ++passed.new,
      })),
    );
  });
}

export function toLines(text: string): string[] {
  if (text === "") return [];
  const unified = text.includes("\r\n") ? text.replaceAll("\r\n", "\n") : text;
  return (unified.endsWith("\n") ? unified.slice(0, -1) : unified).split("\n");
}

/** The operations that turn line list `a` into `b`. */
export function lcsOps(a: readonly string[], b: readonly string[]): LineOp[] {
  const [start, end] = commonEnds(a, b);
  const oldMiddle = a.slice(start, a.length - end);
  const newMiddle = b.slice(start, b.length - end);
  const isOverBudget = oldMiddle.length * newMiddle.length > LCS_CELL_BUDGET;
  return [
    ...a.slice(0, start).map(context),
    ...(isOverBudget
      ? [...oldMiddle.map(remove), ...newMiddle.map(add)]
      : lcsOpsDp(oldMiddle, newMiddle)),
    ...a.slice(a.length - end).map(context),
  ];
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

/** As `lcsOps`, whatever the size, and without looking at common ends first. */
export function lcsOpsDp(a: readonly string[], b: readonly string[]): LineOp[] {
  let i = 0;
  let j = 0;
  return lcsSteps(a, b).map((step) => {
    if (step === "new") return add(b[j++] ?? "");
    if (step === "both") j += 1;
    const text = a[i++] ?? "";
    return step === "both" ? context(text) : remove(text);
  });
}

const context = (text: string): LineOp => ({ kind: "context", text });
const remove = (text: string): LineOp => ({ kind: "remove", text });
const add = (text: string): LineOp => ({ kind: "add", text });

/** First and last changed line of each hunk. Changes whose context would touch share one. */
function groupChanges(ops: readonly LineOp[], context: number): [number, number][] {
  const groups: [number, number][] = [];
  for (const [index, op] of ops.entries()) {
    if (op.kind === "context") continue;
    const group = groups.at(-1);
    if (group && index - group[1] - 1 <= 2 * context) group[1] = index;
    else groups.push([index, index]);
  }
  return groups;
}

function hunkOf(lines: DiffLine[]): DiffHunk {
  const oldNumbers = lines.flatMap((line) => line.oldLine ?? []);
  const newNumbers = lines.flatMap((line) => line.newLine ?? []);
  return {
    oldStart: oldNumbers[0] ?? 0,
    oldLines: oldNumbers.length,
    newStart: newNumbers[0] ?? 0,
    newLines: newNumbers.length,
    lines,
  };
}

export function countChangedLines(hunks: readonly DiffHunk[]): { added: number; removed: number } {
  let added = 0;
  let removed = 0;
  for (const hunk of hunks) {
    for (const { kind } of hunk.lines) {
      if (kind === "add") added += 1;
      else if (kind === "remove") removed += 1;
    }
  }
  return { added, removed };
}

/** A hunk's place in words: "Lines 652 to 657", "Removed at line 40". */
export function hunkLabel(hunk: DiffHunk): string {
  if (hunk.newLines === 0) return `Removed at ${lineRange(hunk.oldStart, hunk.oldLines)}`;
  return lineRange(hunk.newStart, hunk.newLines).replace("l", "L");
}

function lineRange(start: number, count: number): string {
  return count <= 1 ? `line ${start}` : `lines ${start} to ${start + count - 1}`;
}
