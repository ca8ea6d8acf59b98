import {
  compose,
  fromLetterDiff,
  invert,
  type OtClient,
  type TextOp,
  transform,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";
import type { DocOpFrame } from "@quillmere/schema/procedures/docs.ts";
import { strokeOf } from "./undo-steps.ts";

/** Ends the id of an edit that takes letters out. The one with the same id without it puts them back. */
const OUT = "-out";

/** The id of the edit that goes out next; `isAhead` when others wait behind it. */
export const editId = (nextId: string, isAhead: boolean) => (isAhead ? nextId + OUT : nextId);

/** Letters that were taken out, and those of them that nobody else had cut by then. */
interface Taken {
  all: string;
  left: string;
}

/**
 * Keeps a word whole where two people type at one place. Whoever is first there has their text first: an
 * "x" can land between my "a" and the "b" that was on its way. Then my "b" goes back to its "a". On my
 * screen it never leaves it. For the others it is taken out with one edit and put back with the next:
 * so each letter is at one place or in one hand, and when somebody cuts it meanwhile, either of us knows.
 */
export class WholeWords {
  readonly #client: OtClient;
  /** What is being typed in one go, in the text on screen. */
  #start = 0;
  #end = 0;
  /** What the person takes out, to put it back. */
  #out = "";
  /** What others took out while the person was cutting it, by the id of the edit that brings it back. */
  readonly #cut = new Map<string, Taken>();

  constructor(client: OtClient) {
    this.#client = client;
  }

  /** Notes an edit of the person. */
  note(op: TextOp): void {
    const { start, end, typed } = strokeOf(op) ?? { start: 0, end: 0, typed: "" };
    if (!typed || start !== this.#end) this.#start = start;
    this.#end = typed ? end : start;
  }

  /** Carries what is being typed through an edit of others. */
  carry(op: TextOp): void {
    this.#start = transformPosition(this.#start, op, true);
    this.#end = Math.max(this.#start, transformPosition(this.#end, op));
  }

  /** An own edit has landed in `text`. Answers what it changes on screen: letters go that others have cut. */
  land({ clientOpId, op }: DocOpFrame, text: string): TextOp {
    if (!clientOpId.endsWith(OUT)) return [];
    const taken = { all: this.#out, left: deletedBy(op, text) };
    const cut = withoutCut(this.#client.unacknowledged.at(-1) ?? [], taken);
    this.#client.applyLocal(cut);
    return cut;
  }

  /**
   * Somebody else's edit has landed in `text`, and `drawn` is what it does on `screen`. Answers what it
   * does there with every word whole. `mine` was on its way or waiting.
   */
  join(
    { clientOpId, op }: DocOpFrame,
    drawn: TextOp,
    { text, screen, mine }: { text: string; screen: string; mine: readonly TextOp[] },
  ): TextOp {
    if (clientOpId.endsWith(OUT)) {
      const taken = { all: deletedBy(op, text), left: deletedBy(drawn, screen) };
      if (taken.all !== taken.left) this.#cut.set(clientOpId.slice(0, -OUT.length), taken);
      return drawn;
    }
    const taken = this.#cut.get(clientOpId);
    if (!taken) return this.#rejoin(op, drawn, screen, mine);
    this.#cut.delete(clientOpId);
    const cut = withoutCut(drawn, taken);
    this.#client.applyLocal(cut);
    return compose(drawn, cut);
  }

  /** Brings the end of the person's word back over what has come in between. */
  #rejoin(op: TextOp, drawn: TextOp, screen: string, mine: readonly TextOp[]): TextOp {
    const [theirs, sent] = [strokeOf(drawn), strokeOf(mine[0] ?? [])];
    if (!theirs?.typed || theirs.start <= this.#start || theirs.start >= this.#end) return drawn;
    const { start, typed } = theirs;
    const end = screen.slice(start, this.#end);
    const isSent = mine.length < 3 && sent?.typed && sent.start === strokeOf(op)?.start;
    const isWaiting = insertsIn(mine.slice(1).at(-1) ?? []).some(
      ({ at, text }) => at === start && text.startsWith(end),
    );
    if (!isSent && !isWaiting) return drawn;
    this.#client.applyLocal([start, end, typed.length, { d: end.length }]);
    if (isSent) {
      const { start: at = 0 } = strokeOf(this.#client.unacknowledged[0] ?? []) ?? {};
      this.#out = sent.typed;
      this.#client.sendAhead([at, { d: sent.typed.length }], [at, sent.typed]);
    }
    return [this.#end, typed];
  }
}

function deletedBy(op: TextOp, text: string): string {
  return invert(text, op)
    .filter((part) => typeof part === "string")
    .join("");
}

/**
 * Takes out of what an edit puts back the letters that somebody has cut. Their writer may have typed on
 * before, in them too.
 */
function withoutCut(op: TextOp, { all, left }: Taken): TextOp {
  const gone = fromLetterDiff(all, left);
  for (const { at, text } of insertsIn(op)) {
    const [cut] = transform(gone, fromLetterDiff(all, text));
    if (cut.length > 0) return compose([], [at, ...cut]);
  }
  return [];
}

/** Where they stand in the text after the edit. */
function insertsIn(op: TextOp): { at: number; text: string }[] {
  let at = 0;
  return op.flatMap((part) => {
    if (typeof part === "object") return [];
    at += typeof part === "string" ? part.length : part;
    return typeof part === "string" ? [{ at: at - part.length, text: part }] : [];
  });
}
