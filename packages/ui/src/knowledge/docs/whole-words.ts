import { type TextOp, transformPosition } from "@quillmere/changes/text-operations.ts";
import { strokeOf } from "./undo-steps.ts";

/**
 * Keeps a word whole where two people type at one place. Sent letter by letter, their "ab" and "xy" could
 * become "axby". So beside somebody else each letter goes out with the one before it, as "a", then "ab" in
 * place of that "a": nothing comes between them.
 */
export class WholeWords {
  /** Where stands what is being typed in one go. */
  #start = 0;
  #typed = "";

  /** How to send the person's own edit. */
  toSend(op: TextOp): TextOp {
    const { start, typed } = strokeOf(op) ?? { start: 0, typed: "" };
    const last = [...this.#typed].at(-1);
    if (!typed || !last || start !== this.#start + this.#typed.length) {
      this.#start = start;
      this.#typed = typed;
      return op;
    }
    this.#typed += typed;
    const kept = start - last.length;
    return [...(kept > 0 ? [kept] : []), last + typed, { d: last.length }];
  }

  /** Somebody else's edit, which led to `text`. Where it changed what the person typed, that is over. */
  carry(op: TextOp, text: string): void {
    this.#start = transformPosition(this.#start, op, true);
    if (!text.startsWith(this.#typed, this.#start)) this.#typed = "";
  }
}
