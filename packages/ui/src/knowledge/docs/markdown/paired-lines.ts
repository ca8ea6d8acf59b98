import { alignLines, lineOfOffset, lineStarts } from "./line-alignment.ts";
import { linksIn, readAlike } from "./reader.ts";
import { editBetween } from "./text-edit.ts";

interface Lines {
  text: string;
  lines: readonly string[];
  starts: readonly number[];
}

/** Two spellings of one doc, line by line. */
export interface PairedLines {
  base: Lines;
  source: Lines;
  /** For each line of `base` the index of its line in `source`, or -1. */
  places: readonly number[];
}

/** Lines from the first up to, not including, the last. */
export interface LineRange {
  first: number;
  end: number;
}

export const isBlank = (line = "") => line.trim() === "";

export const textOf = ({ lines }: Pick<Lines, "lines">, { first, end }: LineRange) =>
  lines.slice(first, end).join("\n");

const NOTHING: Lines = { text: "", lines: [""], starts: lineStarts("") };

let last: PairedLines = { base: NOTHING, source: NOTHING, places: [-1] };

/** The last answer is kept: from one edit to the next only the lines around it are paired anew. */
export function pairLines(base: string, source: string): PairedLines {
  if (last.base.text === base && last.source.text === source) return last;
  const [inBase, inSource] = [changeOf(last.base, base), changeOf(last.source, source)];
  const old = betweenPairs(last.places, inBase.old, inSource.old);
  const oldInSource = rangeInSource(old, last);
  const range = { first: old.first, end: old.end + inBase.growth };
  const aligned = alignLines(
    inBase.after.lines.slice(range.first, range.end),
    inSource.after.lines.slice(oldInSource.first, oldInSource.end + inSource.growth),
  );
  const moved = (by: number) => (place: number) => (place < 0 ? place : place + by);
  const places = [
    ...last.places.slice(0, old.first),
    ...aligned.map(moved(oldInSource.first)),
    ...last.places.slice(old.end).map(moved(inSource.growth)),
  ];
  dropLooseBlanks(places, inBase.after.lines);
  last = { base: inBase.after, source: inSource.after, places };
  dropChancePairs(places, last, range);
  return last;
}

/** The lines up to the nearest pairs that have all changes of both texts between them. */
function betweenPairs(places: readonly number[], base: LineRange, source: LineRange): LineRange {
  let { first, end } = base;
  const isAbove = (place = -1) => place >= 0 && place < source.first;
  while (first > 0 && !isAbove(places[first - 1])) first -= 1;
  while (end < places.length && (places[end] ?? -1) < source.end) end += 1;
  return { first, end };
}

interface LineChange {
  after: Lines;
  /** The lines that are no more. Without any it ends before it begins, and so limits nothing. */
  old: LineRange;
  /** So many lines more than before. */
  growth: number;
}

function changeOf(before: Lines, text: string): LineChange {
  const { lines, starts } = before;
  if (text === before.text) {
    return { after: before, old: { first: lines.length, end: 0 }, growth: 0 };
  }
  const edit = editBetween(before.text, text);
  const longer = text.length - before.text.length;
  const first = lineOfOffset(starts, edit.from);
  const end = lineOfOffset(starts, edit.to) + 1;
  const start = starts[first] ?? 0;
  const fresh = text.slice(start, (starts[end] ?? 0) - 1 + longer);
  const freshStarts = lineStarts(fresh).slice(0, -1);
  const after = {
    text,
    lines: [...lines.slice(0, first), ...fresh.split("\n"), ...lines.slice(end)],
    starts: [
      ...starts.slice(0, first),
      ...freshStarts.map((at) => at + start),
      ...starts.slice(end).map((at) => at + longer),
    ],
  };
  return { after, old: { first, end }, growth: after.lines.length - lines.length };
}

/** Blank lines are all alike: one belongs to the other only in a run that holds written lines too. */
function dropLooseBlanks(places: number[], lines: readonly string[]): void {
  let from = 0;
  for (let line = 1; line <= places.length; line++) {
    if (line < places.length && isStep(places, line)) continue;
    if (lines.slice(from, line).every(isBlank)) places.fill(-1, from, line);
    from = line;
  }
}

/** Whether a line and the one before it also follow each other in the doc. */
const isStep = (places: readonly number[], line: number) =>
  (places[line] ?? -1) > 0 && places[line] === (places[line - 1] ?? -1) + 1;

/**
 * Lines can be alike by chance, such as the closing braces of code that one text indents. Then what
 * stands between them doesn't say the same in both, and they count as different too. Only what lies
 * around `changed` was not looked at before.
 */
function dropChancePairs(places: number[], pairs: PairedLines, changed: LineRange): void {
  const { base, source } = pairs;
  let [first, end] = [changed.first, changed.end];
  while (first > 0 && (places[first - 1] ?? -1) < 0) first -= 1;
  while (end < places.length && (places[end] ?? -1) < 0) end += 1;
  const links = linksIn(source.text);
  for (let line = first; line <= end; line++) {
    if (line > 0 ? isStep(places, line) : places[0] === 0) continue;
    const gaps = REACHES.map((reach) => widened({ first: line, end: line }, reach, pairs));
    const gap = gaps.find((range) =>
      readAlike(textOf(base, range), textOf(source, rangeInSource(range, pairs)), links),
    );
    places.fill(-1, (gap ?? gaps[0])?.first, (gap ?? gaps[0])?.end);
    line = Math.max(line, (gap ?? gaps[0])?.end ?? 0);
  }
}

/** How many blocks a gap may take up on each side before it is left as it was. None: it ends at lines. */
const REACHES = [0, 1, 2, 4, 10];

/** Up to the next paired lines, or to so many places where one block ends and another begins. */
function widened({ first, end }: LineRange, reach: number, pairs: PairedLines): LineRange {
  const { places, base } = pairs;
  const isPaired = (line: number) => (places[line] ?? -1) >= 0;
  const isBorder = (line: number) =>
    isPaired(line) && isBlank(base.lines[line]) && !/^\s/.test(base.lines[line + 1] ?? "");
  const isEnd = reach === 0 ? isPaired : isBorder;
  const range = { first, end };
  for (let left = reach; range.first > 0; range.first--) {
    if (isEnd(range.first - 1) && --left <= 0) break;
  }
  for (let left = reach; range.end < places.length; range.end++) {
    if (isEnd(range.end) && --left <= 0) break;
  }
  return range;
}

/** What stands in the doc between the lines that enclose the range. */
export function rangeInSource({ first, end }: LineRange, pairs: PairedLines): LineRange {
  return {
    first: first > 0 ? (pairs.places[first - 1] ?? 0) + 1 : 0,
    end: pairs.places[end] ?? pairs.source.lines.length,
  };
}
