import { fromDiff } from "@quillmere/doc-text/text-diffs.ts";
import { compose, type TextOp } from "@quillmere/doc-text/text-operations.ts";

/** Of more edits, the first ones count as one. */
const UNDRAWN_MAX = 20;

interface UndrawnEdit {
  /** The text before it. */
  from: string;
  op: TextOp;
  /** The person made it, in another window or in one that is gone. */
  isOwn: boolean;
}

/**
 * The screen is drawn a moment after an edit of others, and the person may type before: these are the edits
 * that it may lack.
 */
export class Undrawn {
  /** The oldest first. */
  #edits: UndrawnEdit[] = [];

  note(edit: UndrawnEdit): void {
    const [first, second, ...later] = [...this.#edits, edit];
    if (first && second && later.length + 2 > UNDRAWN_MAX) {
      const isOwn = first.isOwn && second.isOwn;
      this.#edits = [{ from: first.from, op: compose(first.op, second.op), isOwn }, ...later];
    } else this.#edits.push(edit);
  }

  clear(): void {
    this.#edits = [];
  }

  /** The edits that led from a text that was drawn to the newest one. */
  editsSince(from: string, text: string): readonly Omit<UndrawnEdit, "from">[] {
    if (from === text) return [];
    const drawn = this.#edits.findLastIndex((edit) => edit.from === from);
    return drawn < 0 ? [{ op: fromDiff(from, text), isOwn: false }] : this.#edits.slice(drawn);
  }

  /** The same as one edit. */
  since(from: string, text: string): TextOp {
    return this.editsSince(from, text).reduce((since: TextOp, { op }) => compose(since, op), []);
  }
}
