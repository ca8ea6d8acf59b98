import { lcsSteps } from "@quillmere/changes/lcs.ts";
import { commonEnds } from "@quillmere/changes/line-diff.ts";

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
  const [start, end] = commonEnds(a, b);
  for (let at = 0; at < start; at++) places[at] = at;
  for (let left = 1; left <= end; left++) places[a.length - left] = b.length - left;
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
