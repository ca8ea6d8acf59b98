import {
  apply,
  compose,
  fromDiff,
  invert,
  type TextOp,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";

/** Those of items, headings and quotes, with the blank behind them. */
const MARKS = String.raw`(?:(?:[ \t]*(?:[-*+]|\[[ xX]\]|\d{1,9}[.)]|#{1,6})(?=[ \t])|[ \t]*>)+[ \t]*)?`;
/** All that stands between the words of two lines, and the place behind the last ones. */
const START = new RegExp(`(?:(?:^|\\n+)${MARKS})+|(?<!\\n)$`, "g");
/** The same, behind what somebody has typed at the end of the upper line. */
const PARTS = new RegExp(`^([^\\n]*?)(\\n*)(${MARKS})$`);
const NO_WORDS = /^[\s\d.)*+>#[\]xX-]*$/;
/** Lines of a paragraph with a numbered item right below them, which Markdown takes for more of their words. */
const LOST_ITEM =
  /(?<=^|\n\n)(?:(?![ \t]*(?:[-*+>#|]|\d{1,9}[.)][ \t])).+\n)+(?=[ \t]*(\d{1,9}[.)])[ \t])/g;

/**
 * Two people can change at once how a line begins: one takes an item out of its list, another makes bullets of the
 * numbers. Merged letter by letter, that can leave half a mark, or an item without the blank line above it that makes
 * it one. `mine`, `theirs` and, for both, `merged` change the same `text`; answers what to change after `merged`.
 */
export function mendLineStarts(text: string, mine: TextOp, theirs: TextOp, merged: TextOp): TextOp {
  // What people only add stands side by side, whole.
  if (!takesAway(text, mine) && !takesAway(text, theirs)) return [];
  const [one, other] = [stretchOf(mine), stretchOf(theirs)];
  const [from, to] = [Math.max(one.start, other.start), Math.min(one.end, other.end)];
  if (text.slice(to, from).includes("\n")) return [];
  const [my, their, both] = [after(text, mine), after(text, theirs), after(text, merged)];
  const changes: TextOp[number][] = [];
  let done = 0;
  for (const { index, 0: start } of text.matchAll(START)) {
    const end = index + start.length;
    const at = transformPosition(index, merged);
    const isNear = end >= Math.min(from, to) && index <= Math.max(from, to);
    // Where the words between two of them are gone, they are one.
    if (!isNear || at < done) continue;
    const change = mendOf(
      start,
      my.part(index, end),
      their.part(index, end),
      both.part(index, end),
    );
    changes.push(at - done, ...change);
    done = at + stretchOf(change).end;
  }
  const mend = compose([], changes);
  const lost = lostItems(apply(both.text, mend));
  if (lost.length === 0) return mend;
  const known = [my, their].flatMap((version) => lostItems(version.text)).map(({ mark }) => mark);
  return lost
    .filter(({ mark }) => !known.includes(mark))
    .reduceRight((all: TextOp, { at }) => compose(all, [at, "\n"]), mend);
}

/** What only moves to another place, as `own-words.ts` does it, is still there. */
function takesAway(text: string, op: TextOp): boolean {
  const come = wordsIn(op);
  return wordsIn(invert(text, op)).some((gone) => !come.some((words) => words.includes(gone)));
}

const wordsIn = (op: TextOp) => op.filter((part) => typeof part === "string");

/** From the first to the last change. */
function stretchOf(op: TextOp): { start: number; end: number } {
  let end = 0;
  for (const part of op) {
    if (typeof part !== "string") end += typeof part === "number" ? part : part.d;
  }
  return { start: typeof op[0] === "number" ? op[0] : 0, end };
}

function after(before: string, op: TextOp) {
  const text = apply(before, op);
  /** What became of a part of the text before, with what was inserted at its edges. */
  const part = (from: number, to: number) =>
    text.slice(transformPosition(from, op), transformPosition(to, op, true));
  return { text, part };
}

const lostItems = (text: string) =>
  [...text.matchAll(LOST_ITEM)].map(({ index, 0: lines, 1: mark }) => ({
    at: index + lines.length,
    mark,
  }));

/** What to change in the merged start of a line: nothing where the words beside it can't be told from it. */
function mendOf(before: string, mine: string, theirs: string, merged: string): TextOp {
  const [old, one, other] = [partsOf(before), partsOf(mine), partsOf(theirs)];
  if (!old || !one || !other) return mendOfCode(mine, theirs, merged);
  if ((one.typed && other.typed) || [mine, theirs].includes(merged)) return [];
  const typed = one.typed || other.typed;
  const at = merged.indexOf(typed);
  const rest = merged.slice(at + typed.length);
  const all = merged.slice(0, at) + rest;
  if (at < 0 || !NO_WORDS.test(all)) return [];
  const move = [{ d: at }, typed.length];
  // What only one of them has changed is as they want it.
  if ([mine, theirs].includes(typed + before)) return [...move, ...fromDiff(rest, all)];
  const breaks = all.replaceAll(/[^\n]/g, "");
  // Somebody has joined the line to the one above. Two line breaks are a new line between them.
  const isJoined = old.breaks && !(one.breaks && other.breaks) && breaks.length < 2;
  const marks = marksOf(old.marks, one.marks, other.marks);
  return [...move, ...fromDiff(rest, (isJoined ? "" : breaks) + marks)];
}

/** What somebody types at the end of a line is code when another makes code of it: the signs that end it come last. */
function mendOfCode(mine: string, theirs: string, merged: string): TextOp {
  const [, fence = "", typed = ""] = /^(\n`{3,})([^\n]+)/.exec(merged) ?? [];
  const isTyped = [mine, theirs].some((version) => version.split("\n", 1)[0] === typed);
  return typed && isTyped ? [{ d: fence.length }, typed.length, fence] : [];
}

interface LineStart {
  typed: string;
  breaks: string;
  marks: string;
}

function partsOf(start: string): LineStart | undefined {
  const [whole, typed = "", breaks = "", marks = ""] = PARTS.exec(start) ?? [];
  return whole === undefined ? undefined : { typed, breaks, marks };
}

/** Where both have changed them, everybody must choose the same: none, if somebody took the item out of its list. */
function marksOf(old: string, one: string, other: string): string {
  if (one === old) return other;
  return other === old || one < other ? one : other;
}
