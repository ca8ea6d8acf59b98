import { type TextOp, transformPosition } from "@quillmere/changes/text-operations.ts";
import { strokeOf } from "./own-changes.ts";

/** Letters that are typed before the others' carets are known. */
const EARLY = 5;

/**
 * What the person is typing in one go. Of two who write at one place the earlier edit goes first, letter by
 * letter: "ab" and "xy" would become "axby". So beside somebody else a letter goes out together with the
 * one before it, in whose place both then stand.
 */
export class OwnRun {
  #start = 0;
  #text = "";

  /**
   * The person's own edit of `text`. Answers how to send it, given where the others' carets are: none
   * while that can't be told.
   */
  type(op: TextOp, text: string, carets: readonly number[]): TextOp {
    const { start: at, typed } = strokeOf(op) ?? { start: 0, typed: "" };
    const last = [...this.#text].at(-1);
    const isNext = typed && last && at === this.#start + this.#text.length;
    if (!isNext) {
      this.#start = at;
      this.#text = typed;
      return op;
    }
    this.#text += typed;
    const isInLine = (caret: number) =>
      !text.slice(Math.min(caret, at), Math.max(caret, at)).includes("\n");
    const isUnknown = this.#text.length <= EARLY || carets.length === 0;
    if (!isUnknown && !carets.some(isInLine)) return op;
    const kept = at - last.length;
    return [...(kept > 0 ? [kept] : []), last + typed, { d: last.length }];
  }

  /** Somebody else's edit, which led to `text`. Where it changed what the person typed, that is over. */
  carry(op: TextOp, text: string): void {
    this.#start = transformPosition(this.#start, op, true);
    if (!text.startsWith(this.#text, this.#start)) this.#text = "";
  }
}
