import { fromDiff } from "@quillmere/doc-text/text-diffs.ts";
import { compose, type TextOp } from "@quillmere/doc-text/text-operations.ts";

/** Of more edits, the first ones count as one. */
const UNDRAWN_MAX = 20;

/**
 * The screen is drawn a moment after an edit of others, and the person may type before: these are the edits
 * that it may lack.
 */
export class Undrawn {
  /** The oldest first, each with the text before it. */
  #edits: { from: string; op: TextOp }[] = [];

  note(from: string, op: TextOp): void {
    const [first, second, ...later] = [...this.#edits, { from, op }];
    if (first && second && later.length + 2 > UNDRAWN_MAX) {
      this.#edits = [{ from: first.from, op: compose(first.op, second.op) }, ...later];
    } else this.#edits.push({ from, op });
  }

  clear(): void {
    this.#edits = [];
  }

  /** The edit that led from a text that was drawn to the newest one. */
  since(from: string, text: string): TextOp {
    if (from === text) return [];
    const drawn = this.#edits.findLastIndex((edit) => edit.from === from);
    if (drawn < 0) return fromDiff(from, text);
    return this.#edits.slice(drawn).reduce((since: TextOp, { op }) => compose(since, op), []);
  }
}
