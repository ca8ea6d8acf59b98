import {
  apply,
  compose,
  type TextOp,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";
import { clashingMarks, type Edited, lineStart, type MarkClash, marksAt } from "./line-marks.ts";
import { caretAfter } from "./selection.ts";
import { insertsIn } from "./undo-steps.ts";

/**
 * What can still become a mark: "##", "1." or "[ ]" in front of its blank, and behind it too as long as the
 * editor has it as words, with a backslash.
 */
const HALF_MARK =
  /^(?:\d{1,9}|(?:\\?(?:#{1,6}|[-+*>])|\d{1,9}\\?[.)]|\\?\[(?:[ xX]?\]?)?)([ \t]?))$/;

/** Where it stands. */
interface Typed {
  from: number;
  to: number;
  /** The marks before it when it was begun: "- ". */
  before: string;
  /** It has its blank. */
  isOver: boolean;
}

/**
 * A mark that the person is typing at the start of a line's words, as the "#" in "- #Low". Nobody else
 * gets it before it is whole: of two who make one line something, the first one's mark stays, and half a
 * mark is none.
 */
export class HalfMark {
  #typed: Typed | undefined;

  get isTyped(): boolean {
    return this.#typed !== undefined;
  }

  /** Follows an edit of the person, which has made this text. */
  follow(op: TextOp, text: string): void {
    const last = this.#typed && {
      ...this.#typed,
      from: transformPosition(this.#typed.from, op),
    };
    // Enter in a quote begins the next line with a mark that nobody has typed.
    const mayBegin = last || insertsIn(op).some(({ text: typed }) => !typed.endsWith("\n>"));
    this.#typed = mayBegin ? typedAt(text, caretAfter(op) ?? 0, last) : undefined;
  }

  /** Carries it through an edit that the person has not typed. */
  carry(op: TextOp): void {
    if (!this.#typed) return;
    const from = transformPosition(this.#typed.from, op, true);
    const to = Math.max(from, transformPosition(this.#typed.to, op));
    this.#typed = { ...this.#typed, from, to };
  }

  end(): void {
    this.#typed = undefined;
  }

  /**
   * Gives way when it is whole and somebody else was first to make the line something. Answers what takes
   * it out of the text, and the words that the person's next edit of that text adds behind it.
   */
  giveWay(text: string, next: TextOp = []): { gone: TextOp; words: TextOp } | undefined {
    const typed = this.#typed;
    if (!typed?.isOver || !isTaken(typed, text)) return undefined;
    this.end();
    const [from = 0, to = 0] = [typed.from, typed.to].map((at) => transformPosition(at, next));
    // The editor may have made a mark of what is gone: only words that were typed behind it count.
    const end = Math.max(to, caretAfter(next) ?? 0);
    const words = withoutMarks(apply(text, next).slice(from, end));
    return { gone: takenOut(typed), words: words ? [typed.from, words] : [] };
  }

  /** Whether it goes before the words that others write in its line: not when they were first with a mark. */
  isFirst(text: string): boolean {
    return this.#typed !== undefined && !isTaken(this.#typed, text);
  }

  /** The lines that both have made something else. What is still being typed makes nothing yet. */
  clashes(text: string, theirs: Edited, mine: Edited): MarkClash[] {
    const typed = this.#typed;
    if (!typed) return clashingMarks(text, theirs, mine);
    const gone = takenOut(typed);
    const whole = { op: compose(mine.op, gone), text: apply(mine.text, gone) };
    return clashingMarks(text, theirs, whole).filter((clash) => clash.mine.to <= typed.from);
  }
}

/** What is being typed in front of the caret. `last`: what it was before the last key. */
function typedAt(text: string, caret: number, last?: Typed): Typed | undefined {
  const start = lineStart(text, caret);
  const before = last?.before ?? text.slice(start, marksAt(text, start));
  const from = last?.from ?? start + before.length;
  const [words, blank = ""] = HALF_MARK.exec(text.slice(from, caret)) ?? [];
  if (!words || /[ \t.)\]]/.test(text[caret] ?? "")) return undefined;
  const typed = { from, to: caret, before, isOver: blank !== "" };
  const isWhole = typed.isOver && !isTaken(typed, text) && marksAt(text, start) >= caret;
  // The editor makes an item of a box that has none.
  return isWhole && !/^[ \t>]*\[/.test(text.slice(start)) ? undefined : typed;
}

/** Whether somebody else has made the line something since it was begun. */
const isTaken = ({ from, before }: Typed, text: string) =>
  text.slice(lineStart(text, from), from) !== before;

const takenOut = ({ from, to }: Typed): TextOp => [from, { d: to - from }];

/** The words of a line, which the editor may have written with backslashes. */
function withoutMarks(line: string): string {
  const words = line.replaceAll("\\", "").trimStart();
  return words.slice(marksAt(words, 0));
}
