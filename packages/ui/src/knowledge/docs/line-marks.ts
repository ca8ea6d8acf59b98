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

/** An edit, and a text after it. */
export interface Edited {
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
export interface MarkClash {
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
    const markIn = (edited: Edited) => {
      const at = transformPosition(words, edited.op, !isEmpty);
      // A line that was joined to the one above has no mark any more.
      const isJoined =
        line > 0 && !edited.text.slice(transformPosition(line - 1, edited.op), at).includes("\n");
      return isJoined
        ? { from: at, to: at, mark: "" }
        : markAt(edited.text, lineStart(edited.text, at));
    };
    const clash = { mine: markIn(mine), theirs: markIn(theirs) };
    const last = clashes.at(-1);
    // An empty line between items goes when they become a list.
    const isLine = clash.mine.from !== last?.mine.from && clash.theirs.from !== last?.theirs.from;
    const isChanged = ({ mark: next }: LineMark) => next.trimEnd() !== mark.trimEnd();
    const isBoth = isChanged(clash.theirs) && isChanged(clash.mine);
    if (isLine && isBoth && !isApart(mark, clash)) clashes.push(clash);
  }
  return clashes;
}

/** Marks that one has taken away, and others that came behind them, don't get in each other's way. */
function isApart(mark: string, { mine, theirs }: MarkClash): boolean {
  const takes = ({ mark: left }: LineMark) =>
    fromLetterDiff(mark, left).every((part) => typeof part !== "string");
  const adds = ({ mark: next }: LineMark) => next.startsWith(mark);
  return takes(mine) ? takes(theirs) || adds(theirs) : takes(theirs) && adds(mine);
}

/** Whether an edit of `text` makes any line of it something else. */
export function changesMarks(text: string, { op, text: after }: Edited): boolean {
  return changedLines(text, op).some((line) => {
    const { to, mark } = markAt(text, line);
    const isEmpty = to === text.length || text[to] === "\n";
    return markAt(after, lineStart(after, transformPosition(to, op, !isEmpty))).mark !== mark;
  });
}

/**
 * Keeps items apart from words that somebody else has put right above them at the same moment: a number
 * there would be a part of the paragraph. `whole` leads from `text` to the one after both edits.
 */
export function withItemsApart(
  text: string,
  [mine, theirs]: [TextOp, TextOp],
  whole: Edited,
): TextOp {
  const own = new Set(changedLines(text, mine));
  const places = changedLines(text, theirs)
    .filter((line) => own.has(line))
    .flatMap((line) => {
      const end = `${text}\n`.indexOf("\n", line);
      const start = lineStart(whole.text, transformPosition(line, whole.op));
      return itemsBelowWords(whole.text, start, transformPosition(end, whole.op, true));
    });
  return inPlaces([...new Set(places)].map((at) => ({ from: at, to: at, op: ["\n"] })));
}

/** Where items begin right below words, from this line to the end of the paragraph that stands at `to`. */
function itemsBelowWords(text: string, from: number, to: number): number[] {
  const places: number[] = [];
  let isWords = false;
  for (let start = from; start <= to || isWords; start = text.indexOf("\n", start) + 1) {
    const { mark, to: words } = markAt(text, start);
    if (isWords && mark.trim()) places.push(start);
    isWords = mark === "" && (text[words] ?? "\n") !== "\n";
    if (!text.includes("\n", start)) break;
  }
  return places;
}

/** Takes the person's marks out of their text: those of others stay. */
export function withoutMine(clashes: readonly MarkClash[]): TextOp {
  return inPlaces(clashes.map(({ mine: { from, to } }) => ({ from, to, op: [{ d: to - from }] })));
}

/**
 * Makes the marks that stay whole in `text`, to which `own` leads from theirs: the person's edit may have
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
