import { lcsSteps, type Step } from "@quillmere/changes/lcs.ts";
import { Composition, compose, type TextOp } from "./text-operations.ts";

/**
 * The operation that turns one text into the other: one replaced stretch, which is exact for a key
 * press, a paste or a deletion. It never cuts a surrogate pair in two. Where the same change could have
 * been made at several places, as an "a" typed beside another one, the caret behind it tells which.
 */
export function fromDiff(before: string, after: string, caret?: number): TextOp {
  const shorter = Math.min(before.length, after.length);
  const endOf = (text: string, from: number, to: number) =>
    text.slice(text.length - to, text.length - from);
  const isEndShared = (from: number, to: number) =>
    endOf(before, from, to) === endOf(after, from, to);
  const behindCaret = Math.min(shorter, after.length - (caret ?? after.length));
  let end = sharedLength(behindCaret, isEndShared);
  let start = sharedLength(
    shorter - end,
    (from, to) => before.slice(from, to) === after.slice(from, to),
  );
  end = sharedLength(shorter - start, isEndShared);
  if (/[\uD800-\uDBFF]/.test(before[start - 1] ?? "")) start -= 1;
  if (end > 0 && /[\uDC00-\uDFFF]/.test(before.at(-end) ?? "")) end -= 1;
  const op = new Composition();
  op.push(start);
  op.push({ d: before.length - end - start });
  op.push(after.slice(start, after.length - end));
  return op.finish();
}

/**
 * The same for a text that was written anew: only lines that differ are replaced. What others type in
 * the lines between stays at its place, and so do their carets.
 */
export function fromLineDiff(before: string, after: string): TextOp {
  const [old, fresh] = [linesOf(before), linesOf(after)];
  return fromSteps(lcsSteps(old, fresh), old, fresh);
}

/** Longer stretches are replaced as a whole. */
const MAX_WORDS_LENGTH = 20_000;

/**
 * The same for one step that can change several places, as when a column comes to a table: the words
 * between them are kept, with what others type there.
 */
export function fromWordDiff(before: string, after: string, caret?: number): TextOp {
  const behind = behindLine(fromDiff(before, after, caret), before, caret);
  const whole = aboveItem(aboveRow(aroundCaret(behind, before, caret), before), before);
  const { start, come, gone } = stretchOf(whole);
  if (come.length + gone > MAX_WORDS_LENGTH) return whole;
  const isReplaced = come !== "" && gone > 0;
  const words = isReplaced && wordDiff(before.slice(start, start + gone), come);
  return apartFromIndent(words ? compose([], [start, ...words]) : whole, before);
}

/**
 * A new item comes in behind the line above. Apart from it the next line gets its blanks when it goes with the
 * item, or changes them for a mark when it becomes one too.
 */
function apartFromIndent(op: TextOp, text: string): TextOp {
  const { start, come, gone } = stretchOf(op);
  const [, line, indent = ""] = /^(.*)\n(.+)$/s.exec(come) ?? [];
  const isIndent = /^[ \t]+$/.test(text.slice(start, start + gone) || indent);
  // Of several changes it is the first one.
  const isItem = op[1] === come && line && isIndent && text[start - 1] === "\n";
  if (!isItem) return op;
  return compose([], [start - 1, `\n${line}`, 1, indent, ...op.slice(2)]);
}

/**
 * Line breaks that come in behind the caret as well come behind the one that is there: what others write at the
 * end of the line above never gets between the new line and the next.
 */
function aroundCaret(op: TextOp, text: string, caret = text.length): TextOp {
  const { start, come, gone } = stretchOf(op);
  const behind = come.slice(Math.max(0, caret - start));
  const isThere = gone === 0 && behind.startsWith("\n") && text.startsWith(behind, start);
  if (!isThere || behind === come) return op;
  return compose([], [start, come.slice(0, -behind.length), behind.length, behind]);
}

/** Where new lines could have come in at several places, as a row of a table, they begin with a line break. */
function behindLine(op: TextOp, text: string, caret = text.length): TextOp {
  const { start, come, gone } = stretchOf(op);
  const begun = come.slice(0, Math.max(come.indexOf("\n"), 0));
  const lineEnd = start + begun.length;
  const isCaretIn = start < caret && caret < lineEnd;
  if (!begun || gone > 0 || isCaretIn || !text.startsWith(begun, start)) return op;
  return [lineEnd, come.slice(begun.length) + begun];
}

/**
 * A row of a table comes and goes with the line break above it: the next row keeps its first bar, with what others
 * put there. Not so the first row that goes below "| --- |": a cell that others bring to it is left over behind the
 * line above, and that line must stay as it is.
 */
function aboveRow(op: TextOp, text: string): TextOp {
  const { start, come, gone } = stretchOf(op);
  const row = come || text.slice(start, start + gone);
  const begun = row.slice(row.lastIndexOf("\n"));
  const isRow = !(come && gone) && begun.startsWith("\n|") && text.endsWith(begun, start);
  const from = start - begun.length;
  if (!isRow || (gone && /-[ \t]*\|$/.test(text.slice(0, from)))) return op;
  return compose([], [from, come ? begun + come.slice(0, -begun.length) : { d: gone }]);
}

/** An item that comes in front of another one comes as a whole line: that one keeps its own mark and box. */
function aboveItem(op: TextOp, text: string): TextOp {
  const { start, come, gone } = stretchOf(op);
  const begun = text.slice(text.lastIndexOf("\n", start - 1) + 1, start);
  const mark = /[ \t]*[-*+] [[\] x]*$/.exec(begun)?.[0];
  if (!mark || gone > 0 || !come.includes("\n") || !come.endsWith(mark)) return op;
  return compose([], [start - mark.length, mark + come.slice(0, -mark.length)]);
}

/** The one stretch that an operation replaces. */
export function stretchOf(op: TextOp): { start: number; come: string; gone: number } {
  const [start, ...change] = typeof op[0] === "number" ? op : [0, ...op];
  const come = change.find((part) => typeof part === "string") ?? "";
  const gone = change.find((part) => typeof part === "object")?.d ?? 0;
  return { start: Number(start), come, gone };
}

function wordDiff(before: string, after: string): TextOp {
  const [old, fresh] = [wordsOf(before), wordsOf(after)];
  // What stands between words is alike everywhere, and tells nothing of what became of them.
  const named = (pieces: readonly string[], side: string) =>
    pieces.map((piece, index) => (index % 2 === 0 ? side + index : piece));
  return fromSteps(lcsSteps(named(old, "<"), named(fresh, ">")), old, fresh);
}

/** Replaces the pieces of a text that another one lacks. */
function fromSteps(
  steps: readonly Step[],
  old: readonly string[],
  fresh: readonly string[],
): TextOp {
  const op = new Composition();
  let [gone, come] = ["", ""];
  const replace = () => {
    // As early as it can stand: what others type in an empty item stays behind the box that it gets.
    op.append(fromDiff(gone, come, 0), gone.length);
    [gone, come] = ["", ""];
  };
  let [i, j] = [0, 0];
  for (const step of steps) {
    const piece = step === "new" ? fresh[j] : old[i];
    if (step !== "new") i += 1;
    if (step !== "old") j += 1;
    if (step === "both") replace();
    if (step === "both") op.push(piece?.length ?? 0);
    if (step === "old") gone += piece;
    if (step === "new") come += piece;
  }
  replace();
  return op.finish();
}

/** Each with its line break. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

/**
 * Words, the signs around bold ones and the like, and line ends at the odd places, between them the rest. The
 * number of a list's item is no word.
 */
function wordsOf(text: string): string[] {
  return text.split(/((?!^\d+[.)]\s)(?<!^\d+)[\p{L}\p{N}]+|\*+|~~|\+\+|\n)/mu);
}

/** How far two texts agree. Long texts differ in a word, so whole stretches are compared at once. */
function sharedLength(most: number, isSame: (from: number, to: number) => boolean): number {
  let length = 0;
  for (const step of [4_096, 256, 16, 1]) {
    while (length + step <= most && isSame(length, length + step)) length += step;
  }
  return length;
}
