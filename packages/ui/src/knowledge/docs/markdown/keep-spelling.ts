import type { Links } from "./lexer.ts";
import { alignLines, lineOfOffset, lineStarts } from "./line-alignment.ts";
import type { Piece } from "./pieces.ts";
import { readingOf } from "./reader.ts";
import { editBetween, edited, type TextEdit } from "./text-edit.ts";

/** With the blank lines below it: those alone are all alike. */
const LINE = /.+\n*|\n+/g;
/** A line begins with those of all lists that begin there. */
const MARKS = /^[ \t]*(?:(?:[*-]|\d+[.)])(?:[ \t]+|$))+/gm;
/** The same text in two spellings costs far less to compare than as many other words would. */
const WORD_MAX_CELLS = 50_000_000;
const LETTERS = /^[\p{L}\p{N}]+$/u;
const WORD = /[\p{L}\p{N}]+|[^\S\n]+|./gsu;

/** A piece that the doc spells otherwise than the editor, before and after an edit of the editor's. */
interface Respelled {
  source: Piece;
  base: Piece;
  next: Piece;
  /** The doc's definitions, which the words may refer to. */
  links: Links;
}

/**
 * An edit in words that the doc spells its own way, made at the same place there: "* one" and
 * "_emphasis_" stay. The editor's spelling only where no such edit reads the same.
 */
export function keepSpelling({ source, base, next, links }: Respelled): string {
  const edit = editBetween(base.text, next.text);
  const text = withMarksOf(source.text, edit.text);
  const places = placesIn(source.text, base.text, edit);
  const [only, ...others] = places.map((place) => ({ ...place, text: edit.text }));
  if (only && others.length === 0 && isInWord(source.text, only) && isInWord(base.text, edit)) {
    return edited(source.text, only);
  }
  const candidates = [
    ...places.map((place) => edited(source.text, { ...place, text })),
    withMarksOf(source.text, next.text),
  ].map((candidate) => candidate.replace(/\n+$/, ""));
  const [mine, old, wanted] = [source, base, next].map((piece) =>
    readingOf(aloneIn(piece, piece.text), links),
  );
  // What only looked otherwise before the edit, such as an address that is no link, may do so after it.
  const isAlike = mine?.words === old?.words;
  const found = candidates.find((candidate) => {
    const { says, words } = readingOf(aloneIn(source, candidate), links);
    if (says === wanted?.says) return true;
    return (
      isAlike &&
      mine?.says !== old?.says &&
      words === wanted?.words &&
      changeIn(mine?.says, says) === changeIn(old?.says, wanted?.says)
    );
  });
  return found ?? next.text;
}

/** Letters that come to others, or go from there, change no markup but a name in brackets. */
const isInWord = (before: string, { from, to, text }: TextEdit) =>
  from > 0 &&
  LETTERS.test(before.slice(from - 1, to) + text) &&
  before.lastIndexOf("[", from - 1) <= before.lastIndexOf("]", from - 1);

const aloneIn = ({ alone }: Piece, text: string) => alone?.(text) ?? text;

function changeIn(before = "", after = ""): string {
  const { from, to, text } = editBetween(before, after);
  return JSON.stringify([before.slice(from, to), text]);
}

/** New items look like the others. Where two lists follow each other, their marks still differ. */
function withMarksOf(source: string, text: string): string {
  const [, indent = "", bullet = "-", end = "."] =
    /^([ \t]*)(?:([*+-])|\d+([.)]))\s/.exec(source) ?? [];
  const own: Record<string, string> = {
    "-": bullet,
    "*": bullet === "*" ? "-" : "*",
    ".": end,
    ")": end === ")" ? "." : ")",
  };
  return text
    .replaceAll(/\n(?!\n)/g, `\n${indent}`)
    .replaceAll(MARKS, (marks) => marks.replaceAll(/[-*.)]/g, (mark) => own[mark] ?? mark));
}

/** Where the edited stretch may stand in the other spelling, the likeliest first. */
function placesIn(source: string, base: string, edit: TextEdit): Omit<TextEdit, "text">[] {
  const placeOf = placer(base, source);
  const from = placeOf(edit.from);
  if (edit.from === edit.to) return from.map((at) => ({ from: at, to: at }));
  const to = placeOf(edit.to);
  return from
    .toReversed()
    .flatMap((start) => to.map((end) => ({ from: start, to: end })))
    .filter((place) => place.from <= place.to);
}

/**
 * Carries an offset from one spelling to the other. Inside a word that both have there is one place,
 * else some beside the nearest such words, the likeliest first.
 */
export function placer(base: string, source: string): (offset: number) => number[] {
  let all: ReturnType<typeof placerIn> | undefined;
  return (offset) => {
    const line = lineAt(base, source, offset);
    if (line) {
      const placeOf = placerIn(line.base, line.source);
      return placeOf(offset - line.start).map((place) => line.startInSource + place);
    }
    all ??= placerIn(base, source);
    return all(offset);
  };
}

/** Nearly always a line stands where it does in the other spelling, and only its words need a look. */
function lineAt(base: string, source: string, offset: number) {
  const [starts, startsInSource] = [lineStarts(base), lineStarts(source)];
  const line = lineOfOffset(starts, offset);
  const [start = 0, end = 0] = starts.slice(line);
  const [startInSource = 0, endInSource = 0] = startsInSource.slice(line);
  const [one, other] = [base.slice(start, end - 1), source.slice(startInSource, endInSource - 1)];
  const isSame = starts.length === startsInSource.length && lettersOf(one) === lettersOf(other);
  return isSame ? { base: one, source: other, start, startInSource } : undefined;
}

const lettersOf = (text: string) => text.replaceAll(/[^\p{L}\p{N}]+/gu, "");

function placerIn(base: string, source: string): (offset: number) => number[] {
  const pairs = sharedWords(base, source);
  return (offset) => {
    const index = pairs.findIndex(({ base: start, length }) => start + length > offset);
    const next = pairs[index] ?? { base: base.length, source: source.length };
    if (next.base < offset) return [next.source + offset - next.base];
    const before = index < 0 ? pairs.at(-1) : pairs[index - 1];
    const behind = before ? before.source + before.length : 0;
    const past = offset - (before ? before.base + before.length : 0);
    const places = [behind, next.source, behind + past, next.source - next.base + offset];
    return [...new Set(places)].filter((place) => place >= behind && place <= next.source);
  };
}

interface SharedWord {
  base: number;
  source: number;
  length: number;
}

/** First whole lines, then the words between those. */
function sharedWords(base: string, source: string, unit = LINE): SharedWord[] {
  const [one, other] = [base.match(unit) ?? [], source.match(unit) ?? []];
  const [starts, startsInSource] = [startsOf(one), startsOf(other)];
  const maxCells = unit === WORD ? WORD_MAX_CELLS : undefined;
  const shared = alignLines(one, other, maxCells).flatMap((place, index) => {
    const [at, length = 0] = [startsInSource[place], one[index]?.length];
    return at === undefined ? [] : [{ base: starts[index] ?? 0, source: at, length }];
  });
  if (unit === WORD) return shared;
  let [end, endInSource] = [0, 0];
  const last = { base: base.length, source: source.length, length: 0 };
  return [...shared, last].flatMap((line) => {
    const [from, fromSource] = [end, endInSource];
    [end, endInSource] = [line.base + line.length, line.source + line.length];
    const between = [base.slice(from, line.base), source.slice(fromSource, line.source)] as const;
    const words = sharedWords(...between, WORD).map((word) => ({
      ...word,
      base: word.base + from,
      source: word.source + fromSource,
    }));
    return line === last ? words : [...words, line];
  });
}

/** Where each of the texts begins when they follow each other, and the end. */
function startsOf(texts: readonly string[]): number[] {
  let end = 0;
  return [0, ...texts.map(({ length }) => (end += length))];
}
