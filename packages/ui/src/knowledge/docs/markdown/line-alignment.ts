import { lcsSteps } from "@quillmere/changes/lcs.ts";

/** The most pairs of lines that are compared: those left in one text times those in the other. */
const LCS_MAX_CELLS = 4_000_000;

/** The same where every line stands more than once, so that nothing else holds the texts together. */
const REPEATED_MAX_CELLS = 25_000_000;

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

/** For each line of `a` the index of its line in `b`, or -1. */
export function alignLines(a: readonly string[], b: readonly string[]): number[] {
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
  const middle = {
    a: a.slice(start, a.length - end),
    b: b.slice(start, b.length - end),
  };
  alignMiddle(middle.a, middle.b).forEach((place, index) => {
    if (place !== ALONE) places[start + index] = start + place;
  });
  return places;
}

function alignMiddle(a: readonly string[], b: readonly string[]): number[] {
  if (a.length === 0 || b.length === 0) return [];
  return a.length * b.length > LCS_MAX_CELLS ? alignByRareLines(a, b) : alignByTable(a, b);
}

function alignByTable(a: readonly string[], b: readonly string[]): number[] {
  const places: number[] = [];
  let place = 0;
  for (const step of lcsSteps(a, b)) {
    if (step !== "new") places.push(step === "both" ? place : ALONE);
    if (step !== "old") place += 1;
  }
  return places;
}

interface Pair {
  a: number;
  b: number;
}

/** Long texts are held together by the lines that stand once in each, and aligned between them. */
function alignByRareLines(a: readonly string[], b: readonly string[]): number[] {
  const places = new Array<number>(a.length).fill(ALONE);
  const pairs = longestRise(rareLines(a, b));
  if (pairs.length === 0) {
    return a.length * b.length > REPEATED_MAX_CELLS ? places : alignByTable(a, b);
  }
  let from: Pair = { a: 0, b: 0 };
  for (const pair of [...pairs, { a: a.length, b: b.length }]) {
    alignLines(a.slice(from.a, pair.a), b.slice(from.b, pair.b)).forEach((place, index) => {
      if (place !== ALONE) places[from.a + index] = from.b + place;
    });
    if (pair.a < a.length) places[pair.a] = pair.b;
    from = { a: pair.a + 1, b: pair.b + 1 };
  }
  return places;
}

function rareLines(a: readonly string[], b: readonly string[]): Pair[] {
  const inB = onlyPlaces(b);
  return [...onlyPlaces(a)].flatMap(([line, place]) => {
    const other = inB.get(line);
    return other === undefined ? [] : [{ a: place, b: other }];
  });
}

/** The place of each line that stands only once, in the order of the text. */
function onlyPlaces(lines: readonly string[]): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  lines.forEach((line, index) => {
    if (places.has(line)) repeated.add(line);
    else places.set(line, index);
  });
  for (const line of repeated) places.delete(line);
  return places;
}

/** The most pairs that keep one order in both texts; they come in the order of `a`. */
function longestRise(pairs: readonly Pair[]): Pair[] {
  /** The pair that a rise of each length ends with, the lowest in `b`. */
  const ends: Pair[] = [];
  const before = new Map<Pair, Pair | undefined>();
  for (const pair of pairs) {
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((ends[middle]?.b ?? 0) < pair.b) low = middle + 1;
      else high = middle;
    }
    before.set(pair, ends[low - 1]);
    ends[low] = pair;
  }
  const rise: Pair[] = [];
  for (let pair = ends.at(-1); pair; pair = before.get(pair)) rise.push(pair);
  return rise.reverse();
}
