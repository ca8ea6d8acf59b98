import { type TextOp, transformPosition } from "@quillmere/changes/text-operations.ts";
import { strokeOf } from "./undo-steps.ts";

/** Letters that are typed before the others' carets are known. */
const EARLY = 5;

/**
 * Keeps a word whole where two people type at one place. Sent letter by letter, their "ab" and "xy" could
 * become "axby". So beside somebody else each letter goes out with the one before it, as "a", then "ab" in
 * place of that "a": nothing comes between them.
 */
export class WholeWords {
  /** Where stands what is being typed in one go. */
  #start = 0;
  #typed = "";

  /**
   * How to send the person's own edit of `text`, given where the others' carets are: none while that
   * can't be told.
   */
  toSend(op: TextOp, text: string, carets: readonly number[]): TextOp {
    const { start: at, typed } = strokeOf(op) ?? { start: 0, typed: "" };
    const last = [...this.#typed].at(-1);
    const isNext = typed && last && at === this.#start + this.#typed.length;
    if (!isNext) {
      this.#start = at;
      this.#typed = typed;
      return op;
    }
    this.#typed += typed;
    const isInLine = (caret: number) =>
      !text.slice(Math.min(caret, at), Math.max(caret, at)).includes("\n");
    const isUnknown = this.#typed.length <= EARLY || carets.length === 0;
    if (!isUnknown && !carets.some(isInLine)) return op;
    const kept = at - last.length;
    return [...(kept > 0 ? [kept] : []), last + typed, { d: last.length }];
  }

  /** Somebody else's edit, which led to `text`. Where it changed what the person typed, that is over. */
  carry(op: TextOp, text: string): void {
    this.#start = transformPosition(this.#start, op, true);
    if (!text.startsWith(this.#typed, this.#start)) this.#typed = "";
  }
}
