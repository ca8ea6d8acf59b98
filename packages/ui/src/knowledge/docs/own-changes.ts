import { compose, invert, type TextOp, transform } from "@quillmere/changes/text-operations.ts";

/** More steps back than anybody takes. */
const MOST_STEPS = 300;

/**
 * Takes back what the person wrote here, step by step, and nothing of anybody else: every edit of
 * others is carried into the steps. A word is one step.
 */
export class OwnChanges {
  #back: TextOp[] = [];
  #forth: TextOp[] = [];
  /** What was typed last, while more of the same word may follow. */
  #typed: { end: number; isWordOver: boolean } | undefined;

  /** Notes an edit of the person; `text` is what it was applied to. */
  note(text: string, op: TextOp): void {
    const step = invert(text, op);
    const typed = typedBy(op);
    const last = this.#back.at(-1);
    const goesOn = typed && this.#typed && typed.start === this.#typed.end;
    if (last && goesOn && !(this.#typed?.isWordOver && !typed.isSpace)) {
      this.#back[this.#back.length - 1] = compose(step, last);
    } else {
      this.#back = [...this.#back, step].slice(-MOST_STEPS);
    }
    this.#typed = typed && { end: typed.end, isWordOver: typed.isSpace };
    this.#forth = [];
  }

  /** Somebody else's edit of the text on screen. */
  carry(op: TextOp): void {
    this.#back = carried(this.#back, op);
    this.#forth = carried(this.#forth, op);
    this.#typed = undefined;
  }

  /** The edit that takes the last step back, or forth again. */
  step(direction: "back" | "forth", text: string): TextOp | undefined {
    const [from, to] = direction === "back" ? [this.#back, this.#forth] : [this.#forth, this.#back];
    const op = from.pop();
    if (op) to.push(invert(text, op));
    this.#typed = undefined;
    return op;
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

function typedBy(op: TextOp): { start: number; end: number; isSpace: boolean } | undefined {
  const [first, second, ...more] = op;
  const start = typeof first === "number" ? first : 0;
  const text = typeof first === "number" ? second : first;
  const isAll = more.length === 0 && (typeof first === "number" || second === undefined);
  if (typeof text !== "string" || !isAll) return undefined;
  return { start, end: start + text.length, isSpace: /\s$/.test(text) };
}
