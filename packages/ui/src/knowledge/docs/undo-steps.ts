import {
  compose,
  invert,
  type TextOp,
  transform,
  transformPosition,
} from "@quillmere/doc-text/text-operations.ts";

/** More steps back than anybody takes. */
const MOST_STEPS = 300;
const WORD_OVER = /\S\s/;

/** One key's work: what it typed, or nothing and what it erased. */
interface Stroke {
  start: number;
  end: number;
  typed: string;
}

/**
 * Takes back what the person wrote here, step by step, and nothing of anybody else: every edit of
 * others is carried into the steps. A word is one step, with the blanks before it, and so is
 * what was erased in one go.
 */
export class UndoSteps {
  #back: TextOp[] = [];
  #forth: TextOp[] = [];
  /** While the same may go on. */
  #stroke: Stroke | undefined;
  /** What an input method still writes is the last step; the stroke is the one before it. */
  #composition: number | undefined;

  /**
   * Notes an edit of the person; `text` is what it was applied to. Those of one `composition`, any number,
   * are one step.
   */
  note(text: string, op: TextOp, composition?: number): void {
    const step = invert(text, op);
    this.#forth = [];
    if (composition === undefined || composition !== this.#composition) this.#endComposition(text);
    if (composition === undefined) {
      this.#add(step, strokeOf(op));
      return;
    }
    const last = this.#composition === undefined ? undefined : this.#back.pop();
    this.#back.push(last ? compose(step, last) : step);
    this.#composition = composition;
  }

  /** Somebody else's edit of the text on screen. */
  carry(op: TextOp): void {
    this.#back = carried(this.#back, op);
    this.#forth = carried(this.#forth, op);
    // Whoever writes elsewhere does not cut the word in two.
    this.#stroke = this.#stroke && {
      ...this.#stroke,
      start: transformPosition(this.#stroke.start, op, true),
      end: transformPosition(this.#stroke.end, op),
    };
  }

  can(direction: "back" | "forth"): boolean {
    return (direction === "back" ? this.#back : this.#forth).length > 0;
  }

  /** The edit that takes the last step back, or forth again. */
  step(direction: "back" | "forth", text: string): TextOp | undefined {
    this.#endComposition(text);
    const [from, to] = direction === "back" ? [this.#back, this.#forth] : [this.#forth, this.#back];
    const op = from.pop();
    if (op) to.push(invert(text, op));
    this.#stroke = undefined;
    return op;
  }

  #add(step: TextOp, stroke: Stroke | undefined): void {
    const last = this.#back.at(-1);
    const joined = stroke && this.#stroke && join(this.#stroke, stroke);
    this.#back =
      last && joined
        ? [...this.#back.slice(0, -1), compose(step, last)]
        : [...this.#back, step].slice(-MOST_STEPS);
    this.#stroke = joined ?? stroke;
  }

  /** A composed letter, such as "é", goes on the word before it. A composed word is a step of its own. */
  #endComposition(text: string): void {
    if (this.#composition === undefined) return;
    this.#composition = undefined;
    const step = this.#back.pop();
    // The person thought better of it.
    if (!step || step.length === 0) return;
    const stroke = strokeOf(invert(text, step));
    if (stroke?.typed.length !== 1) this.#stroke = undefined;
    this.#add(step, stroke);
  }
}

/** The last step fits the text on screen, each one before it the text that the next one leaves. */
function carried(steps: readonly TextOp[], op: TextOp): TextOp[] {
  let other = op;
  return steps
    .toReversed()
    .map((step) => {
      const [after, mine] = transform(other, step);
      other = after;
      return mine;
    })
    .reverse();
}

function strokeOf(op: TextOp): Stroke | undefined {
  const start = typeof op[0] === "number" ? op[0] : 0;
  const [change, ...more] = typeof op[0] === "number" ? op.slice(1) : op;
  if (change === undefined || typeof change === "number" || more.length > 0) return undefined;
  const isTyped = typeof change === "string";
  return { start, end: start + (isTyped ? change.length : change.d), typed: isTyped ? change : "" };
}

/** Both as one, when the second goes on where the first one was. */
function join(before: Stroke, next: Stroke): Stroke | undefined {
  if (!before.typed && !next.typed) {
    return next.end === before.start || next.start === before.start ? next : undefined;
  }
  const typed = before.typed + next.typed;
  if (!before.typed || !next.typed || WORD_OVER.test(typed)) return undefined;
  // Of several blanks at the end of a line, the letter can come after any.
  const first = before.end - before.typed.length + before.typed.trimEnd().length;
  return next.start >= first && next.start <= before.end ? { ...next, typed } : undefined;
}
