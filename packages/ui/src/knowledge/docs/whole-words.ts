import {
  apply,
  compose,
  type TextOp,
  transform,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";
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

/** What an edit takes out of a text. */
interface Gone {
  from: number;
  to: number;
  /** Where its place is in the text after the edit. */
  after: number;
  /** It stands there again, at the start of what came for it. */
  isBack: boolean;
}

/**
 * A letter that went out again with the next one would outlive whoever cut it meanwhile, and stand there
 * twice once they paste it. `theirs` was made in `text`, and so was the first of `mine`, each next one in
 * what that leaves. Answers the edit that takes such letters out of the text after all of them.
 */
export function cutMeanwhile(text: string, theirs: TextOp, mine: readonly TextOp[]): TextOp {
  let [now, next, cut]: [string, TextOp, TextOp] = [text, theirs, []];
  for (const op of mine) {
    const [nextAfter, opAfter] = transform(next, op);
    const [others, own] = [goneIn(now, next), goneIn(now, op)];
    // What both have put back stays once.
    const cutByMe = own.filter(({ isBack }) => !isBack);
    const ofTheirs = compose(cut, transform(cut, backIn(others, cutByMe))[1]);
    const ofMine = transform(nextAfter, backIn(own, others))[1];
    cut = transform(opAfter, ofTheirs)[1];
    cut = compose(cut, transform(cut, ofMine)[1]);
    [now, next] = [apply(now, op), nextAfter];
  }
  return cut;
}

function goneIn(text: string, op: TextOp): Gone[] {
  const gone: Gone[] = [];
  let [at, after, come] = [0, 0, ""];
  for (const part of op) {
    if (typeof part === "string") {
      come = part;
      continue;
    }
    const from = at;
    at += typeof part === "number" ? part : part.d;
    if (typeof part === "object") {
      gone.push({ from, to: at, after, isBack: come.startsWith(text.slice(from, at)) });
    }
    after += come.length + (typeof part === "number" ? part : 0);
    come = "";
  }
  return gone;
}

/** Takes out what one edit has put back and the other one has cut. */
function backIn(edit: readonly Gone[], other: readonly Gone[]): TextOp {
  let end = 0;
  return edit
    .filter(({ isBack }) => isBack)
    .flatMap(({ from, to, after }) =>
      other.flatMap((cut) => {
        const [start, stop] = [Math.max(from, cut.from), Math.min(to, cut.to)];
        if (start >= stop) return [];
        const kept = after + start - from - end;
        end += kept + stop - start;
        return [kept, { d: stop - start }];
      }),
    );
}
