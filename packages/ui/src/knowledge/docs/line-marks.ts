import {
  compose,
  fromLetterDiff,
  type TextOp,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";

/**
 * What makes a line a quote, an item, a task or a heading, with the blanks around it. An editor writes a
 * "#" that waits for its blank as "\#".
 */
const MARK = /(?:[ \t]*(?:>|(?:[-+*]|\d+[.)]|\[[ xX]\])(?=\s|$)))*(?:[ \t]*#{1,6}(?=\s|$))?[ \t]*/y;

/** The number of a list's item, and what stands before it. */
const NUMBER = /^([ \t>]*)(\d+)(?=[.)](?:\s|$))/;

/** An edit, and a text after it. */
interface Edited {
  op: TextOp;
  text: string;
}

/** The mark of a line, and where it stands. */
interface LineMark {
  from: number;
  to: number;
  mark: string;
}

/** A line that two people have made something else at once, in each one's text. */
interface MarkClash {
  mine: LineMark;
  theirs: LineMark;
}

/**
 * The lines of a text whose marks both edits change. Both marks would stand there: of the two only the
 * one that is earlier in the server's order stays.
 */
export function clashingMarks(text: string, theirs: Edited, mine: Edited): MarkClash[] {
  if (mine.op.length === 0) return [];
  const own = new Set(changedLines(text, mine.op));
  const clashes: MarkClash[] = [];
  for (const line of changedLines(text, theirs.op).filter((start) => own.has(start))) {
    const { to: words, mark } = markAt(text, line);
    const isEmpty = words === text.length || text[words] === "\n";
    const markIn = (edited: Edited) =>
      markAt(edited.text, lineStart(edited.text, transformPosition(words, edited.op, !isEmpty)));
    const clash = { mine: markIn(mine), theirs: markIn(theirs) };
    const last = clashes.at(-1);
    // An empty line between items goes when they become a list.
    const isLine = clash.mine.from !== last?.mine.from && clash.theirs.from !== last?.theirs.from;
    const isChanged = ({ mark: next }: LineMark) => next.trimEnd() !== mark.trimEnd();
    // Marks that one has taken away at the end, and others behind them, don't get in each other's way.
    const takes = ({ mark: left }: LineMark) => mark.startsWith(left);
    const adds = ({ mark: next }: LineMark) => next.startsWith(mark);
    const isApart = takes(clash.mine)
      ? takes(clash.theirs) || adds(clash.theirs)
      : takes(clash.theirs) && adds(clash.mine);
    const isBoth =
      isChanged(clash.theirs) && ((isChanged(clash.mine) && !isApart) || isRecount(clash));
    if (isLine && isBoth) clashes.push(clash);
  }
  return clashes;
}

/** Whether an edit of `text` makes any line of it something else. */
export function changesMarks(text: string, { op, text: after }: Edited): boolean {
  return changedLines(text, op).some((line) => {
    const { to, mark } = markAt(text, line);
    const isEmpty = to === text.length || text[to] === "\n";
    return markAt(after, lineStart(after, transformPosition(to, op, !isEmpty))).mark !== mark;
  });
}

/** Whether both have only numbered the item anew. */
export function isRecount({ mine, theirs }: MarkClash): boolean {
  const [own, other] = [mine, theirs].map(({ mark }) => mark.replace(NUMBER, "$1"));
  return own === other && NUMBER.test(mine.mark) && NUMBER.test(theirs.mark);
}

/** Numbers the lists in `text` that two people have numbered anew at once, down to the last such item. */
export function countOn(recounts: readonly MarkClash[], { op: own, text }: Edited): TextOp {
  const counted = new Map<number, { from: number; to: number; op: TextOp }>();
  const lines = recounts.map(({ theirs }) => lineStart(text, transformPosition(theirs.to, own)));
  for (const line of lines.toReversed()) {
    const items = counted.has(line) ? [] : itemsUpTo(text, line);
    const [top] = items;
    const clash = recounts[lines.indexOf(top?.start ?? -1)];
    // Of two numbers for the first item, the lower one knows of more items that are gone.
    const first = clash ? Math.min(numberOf(clash.mine), numberOf(clash.theirs)) : top?.number;
    for (const [index, { start, from, number }] of items.entries()) {
      const right = String(Number(first) + index);
      const op = number === right ? [] : [right, { d: number.length }];
      counted.set(start, { from, to: from + number.length, op });
    }
  }
  return inPlaces([...counted.values()].sort((one, other) => one.from - other.from));
}

const numberOf = ({ mark }: LineMark) => Number(NUMBER.exec(mark)?.[2]);

/** The items of a numbered list, from its first one to that in this line. */
function itemsUpTo(text: string, line: number) {
  const items: { start: number; from: number; number: string }[] = [];
  let indent: string | undefined;
  for (
    let [start, end] = [line, text.length];
    end > 0;
    end = start - 1, start = lineStart(text, end)
  ) {
    const words = text.slice(start, end);
    const [, before = "", number] = NUMBER.exec(words) ?? [];
    indent ??= before;
    const isBelowItem = words.trim() === "" || words.startsWith(`${indent} `);
    if (number && before === indent) items.unshift({ start, from: start + indent.length, number });
    else if (!isBelowItem) break;
  }
  return items;
}

/** Takes the person's marks out of their text. */
export function withoutMine(clashes: readonly MarkClash[]): TextOp {
  return inPlaces(clashes.map(({ mine: { from, to } }) => ({ from, to, op: [{ d: to - from }] })));
}

/**
 * Makes the others' marks whole in `text`, to which `own` leads from theirs: the person's edit may have
 * taken away what both marks have in common.
 */
export function withTheirs(clashes: readonly MarkClash[], { op: own, text }: Edited): TextOp {
  return inPlaces(
    clashes.flatMap(({ theirs }) => {
      const to = transformPosition(theirs.to, own);
      const from = Math.min(transformPosition(theirs.from, own, true), to);
      const left = text.slice(from, to);
      const breaks = left.replaceAll(/[^\n]/g, "");
      const missing = fromLetterDiff(left.replaceAll("\n", ""), theirs.mark);
      // What the person has typed in there stays, and line breaks come before the mark.
      const isTyped = missing.some((part) => typeof part === "object");
      return isTyped ? [] : { from, to, op: fromLetterDiff(left, breaks + theirs.mark) };
    }),
  );
}

/** One edit of all these stretches, given in their order. */
function inPlaces(places: readonly { from: number; to: number; op: TextOp }[]): TextOp {
  let end = 0;
  const parts = places.flatMap(({ from, to, op }) => {
    const kept = from - end;
    end = to;
    const used = op.reduce((sum: number, part) => {
      if (typeof part === "string") return sum;
      return sum + (typeof part === "number" ? part : part.d);
    }, 0);
    return [kept, ...op, to - from - used];
  });
  return compose([], parts);
}

export const lineStart = (text: string, at: number) =>
  at === 0 ? 0 : text.lastIndexOf("\n", at - 1) + 1;

/** Whole marks with the blanks behind them. */
const WHOLE_MARKS = /(?:[ \t]*(?:[-+*>]|\d+[.)]|\[[ xX]\])[ \t]+)*(?:#{1,6}[ \t]+)?/y;

/** Where the words behind the marks at this place begin. */
export function marksAt(text: string, from: number): number {
  WHOLE_MARKS.lastIndex = from;
  return from + (WHOLE_MARKS.exec(text)?.[0].length ?? 0);
}

function markAt(text: string, from: number): LineMark {
  MARK.lastIndex = from;
  const [mark = ""] = MARK.exec(text) ?? [];
  return { from, to: from + mark.length, mark };
}

/** The starts of the lines that an edit touches. */
function changedLines(text: string, op: TextOp): number[] {
  const lines = new Set<number>();
  let at = 0;
  for (const part of op) {
    const end = at + (typeof part === "string" ? 0 : typeof part === "object" ? part.d : part);
    if (typeof part !== "number") {
      lines.add(lineStart(text, at));
      for (let next = text.indexOf("\n", at) + 1; next > 0 && next <= end; ) {
        lines.add(next);
        next = text.indexOf("\n", next) + 1;
      }
    }
    at = end;
  }
  return [...lines];
}
