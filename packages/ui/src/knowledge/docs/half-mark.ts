import { lineStart, marksAt } from "./line-marks.ts";

/**
 * What can still become a mark: "##", "1." or "[ ]" in front of its blank, and behind it too as long as the
 * editor has it as words, with a backslash.
 */
const HALF_MARK =
  /^(?:\d{1,9}|(?:\\?(?:#{1,6}|[-+*>])|\d{1,9}\\?[.)]|\\?\[(?:[ xX]?\]?)?)([ \t]?))$/;

/** A mark that the person is typing at the start of a line's words, as the "#" in "- #Low". */
export interface HalfMark {
  from: number;
  to: number;
  /** The marks before it when it was begun: "- ". */
  before: string;
  /** It has its blank. */
  isOver: boolean;
}

/** The mark in front of the caret that is being typed. `last`: what it was before the last key. */
export function halfMarkAt(text: string, caret: number, last?: HalfMark): HalfMark | undefined {
  const start = lineStart(text, caret);
  const before = last?.before ?? text.slice(start, marksAt(text, start));
  const from = last?.from ?? start + before.length;
  const [words, blank = ""] = HALF_MARK.exec(text.slice(from, caret)) ?? [];
  if (!words || /[ \t.)\]]/.test(text[caret] ?? "")) return undefined;
  const mark = { from, to: caret, before, isOver: blank !== "" };
  const isWhole = mark.isOver && !isTaken(mark, text) && marksAt(text, start) >= caret;
  // The editor makes an item of a box that has none.
  return isWhole && !/^[ \t>]*\[/.test(text.slice(start)) ? undefined : mark;
}

/** Whether somebody else has made the line something before this was done. */
export const isTaken = ({ from, before }: HalfMark, text: string) =>
  text.slice(lineStart(text, from), from) !== before;

/** The words of a line, which the editor may have written with backslashes. */
export function withoutMarks(line: string): string {
  const words = line.replaceAll("\\", "").trimStart();
  return words.slice(marksAt(words, 0));
}
