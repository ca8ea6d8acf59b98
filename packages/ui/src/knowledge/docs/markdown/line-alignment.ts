import { lcsSteps } from "@quillmere/changes/lcs.ts";

/** The most pairs of lines that are compared: those left in one text times those in the other. */
const LCS_MAX_CELLS = 4_000_000;

/** Stands for a line that the other text lacks. */
const ALONE = -1;

/** Where each line begins, and the text's length plus one, so that the last line ends like the others. */
export function lineStarts(text: string): number[] {
  const starts = [0];
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) starts.push(at + 1);
  starts.push(text.length + 1);
  return starts;
}

/** The line, from 0, that holds the offset. A line break belongs to the line that it ends. */
export function lineOfOffset(starts: readonly number[], offset: number): number {
  let low = 0;
  let high = starts.length - 2;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if ((starts[middle] ?? 0) <= offset) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** For each line of `a`, or other part of a text, the index of its like in `b`, or -1. */
export function alignLines(
  a: readonly string[],
  b: readonly string[],
  maxCells = LCS_MAX_CELLS,
): number[] {
  const places = new Array<number>(a.length).fill(ALONE);
  const most = Math.min(a.length, b.length);
  let start = 0;
  while (start < most && a[start] === b[start]) {
    places[start] = start;
    start += 1;
  }
  let end = 0;
  while (end < most - start && a.at(-1 - end) === b.at(-1 - end)) {
    end += 1;
    places[a.length - end] = b.length - end;
  }
  const [left, right] = [a.slice(start, a.length - end), b.slice(start, b.length - end)];
  if (left.length * right.length > maxCells) return places;
  let [inA, inB] = [start, start];
  for (const step of lcsSteps(left, right)) {
    if (step === "both") places[inA] = inB;
    if (step !== "new") inA += 1;
    if (step !== "old") inB += 1;
  }
  return places;
}
