import { alignLines, lineStarts } from "./line-alignment.ts";
import { type Links, linksIn, readAlike } from "./reader.ts";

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
  links: Links;
}

/** Lines from the first up to, not including, the last. */
export interface LineRange {
  first: number;
  end: number;
}

export const isBlank = (line = "") => line.trim() === "";

export const textOf = ({ lines }: Pick<Lines, "lines">, { first, end }: LineRange) =>
  lines.slice(first, end).join("\n");

const linesOf = (text: string): Lines => ({
  text,
  lines: text.split("\n"),
  starts: lineStarts(text),
});

let last: PairedLines | undefined;

/** The last answer is kept: from one key press to the next only one line changes. */
export function pairLines(base: string, source: string): PairedLines {
  if (last?.base.text === base && last.source.text === source) return last;
  const pairs = { base: linesOf(base), source: linesOf(source), links: linksIn(source) };
  const places = alignLines(pairs.base.lines, pairs.source.lines);
  dropLooseBlanks(places, pairs.base.lines);
  last = { ...pairs, places };
  dropChancePairs(places, last);
  return last;
}

/** Both texts after one of their lines got new words: no line has to be paired anew. */
export function keepPaired(pairs: PairedLines, base: ChangedLine, source: ChangedLine): void {
  last = { ...pairs, base: withLine(pairs.base, base), source: withLine(pairs.source, source) };
}

export interface ChangedLine {
  index: number;
  /** The whole text after the change. */
  text: string;
}

function withLine({ text: before, lines, starts }: Lines, { index, text }: ChangedLine): Lines {
  const growth = text.length - before.length;
  const start = starts[index] ?? 0;
  const end = (starts[index + 1] ?? 0) - 1 + growth;
  return {
    text,
    lines: lines.with(index, text.slice(start, end)),
    starts: starts.map((at, line) => (line > index ? at + growth : at)),
  };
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
 * stands between them doesn't say the same in both, and they count as different too.
 */
function dropChancePairs(places: number[], pairs: PairedLines): void {
  const { base, source, links } = pairs;
  for (let line = 0; line <= places.length; line++) {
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
