import {
  apply,
  compose,
  fromLetterDiff,
  invert,
  type OtClient,
  type TextOp,
  transform,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";
import type { DocOpFrame } from "@quillmere/schema/procedures/docs.ts";
import { lineStart, marksAt } from "./line-marks.ts";
import { insertsIn } from "./undo-steps.ts";

/** Ends the id of an edit that takes letters out. The one with the same id without it puts them back. */
const OUT = "-out";

/** The id of the edit that goes out next; `isAhead` when others wait behind it. */
export const editId = (nextId: string, isAhead: boolean) => (isAhead ? nextId + OUT : nextId);

/** Whether an edit only takes letters out that its writer puts back at once. */
export const isTakenOut = ({ clientOpId }: DocOpFrame) => clientOpId.endsWith(OUT);

/** Letters that were taken out, and those of them that nobody else had cut by then. */
interface Taken {
  all: string;
  left: string;
}

/** Letters that are taken out and not back yet: a later session goes on with them. */
export interface InHand {
  /** What the person takes out, to put it back. */
  out: string;
  /** What others took out while the person was cutting it, by the id of the edit that brings it back. */
  cut: readonly (readonly [string, Taken])[];
}

/**
 * Keeps a word whole where two people type at one place. Whoever is first there has their text first, so
 * somebody's "x" can land between my "a" and the "b" that is on its way. My "b" then goes back to its "a":
 *
 *     lands          the doc   my screen
 *     my "a"         a         ab
 *     their "x"      ax        abx    "b" never leaves its "a" here
 *     my "b"         axb       abx    it was sent before the "x" was known
 *     "b" goes out   ax        abx    with the id "7-out"
 *     "b" comes back abx       abx    with the id "7"
 *
 * So each letter is at one place or in one hand. When somebody cuts the "b" while it is out, or on its way,
 * there are two who know: its writer sees that less went out than was sent (`land`), and whoever cut it
 * takes it out again once it comes back (`#cutAgain`).
 */
export class WholeWords {
  readonly #client: OtClient;
  /** What is being typed in one go, in the text on screen. */
  #start = 0;
  #end = 0;
  #out: string;
  readonly #cut: Map<string, Taken>;

  constructor(client: OtClient, { out, cut }: InHand = { out: "", cut: [] }) {
    this.#client = client;
    this.#out = out;
    this.#cut = new Map(cut);
  }

  get inHand(): InHand {
    return { out: this.#out, cut: [...this.#cut] };
  }

  /**
   * At a cell's end the rich editor shows only the person's own blanks, though others may have typed some there
   * too. A letter that comes among all these goes behind the last one of its writer.
   */
  behindOwn(op: TextOp, text: string): TextOp {
    const [from, typed, ...more] = op;
    if (typeof from !== "number" || typeof typed !== "string" || more.length > 0) return op;
    const isAmongBlanks = /^[ \t]{2,}$/.test(text.slice(from - 1, this.#end));
    return isAmongBlanks && /^[ \t]*\|/.test(text.slice(this.#end)) ? [this.#end, typed] : op;
  }

  /** Notes an edit of the person. */
  note(op: TextOp): void {
    const inserts = insertsIn(op);
    const goesOn = inserts.length === 0 || inserts.some(({ from }) => from === this.#end);
    const [{ at, text } = { at: 0, text: "" }] = inserts;
    this.#start = goesOn ? transformPosition(this.#start, op) : at;
    this.#end = goesOn ? transformPosition(this.#end, op, true) : at + text.length;
  }

  /** Carries what is being typed through an edit of others. */
  carry(op: TextOp): void {
    this.#start = transformPosition(this.#start, op, true);
    this.#end = Math.max(this.#start, transformPosition(this.#end, op));
  }

  /** An own edit has landed in `text`. Answers what it changes on screen: letters go that others have cut. */
  land(frame: DocOpFrame, text: string): TextOp {
    if (!isTakenOut(frame)) return [];
    const taken = { all: this.#out, left: deletedBy(frame.op, text) };
    const cut = withoutCut(this.#client.unacknowledged.at(-1) ?? [], taken);
    this.#client.applyLocal(cut);
    this.carry(cut);
    return cut;
  }

  /** Somebody else's edit has landed in `text`. Answers what that changes on `screen`, with each word whole. */
  join(frame: DocOpFrame, text: string, screen: string, isMineFirst = false): TextOp {
    const { inflight = [], waiting } = this.#client;
    const mine = [inflight, ...waiting];
    const drawn = this.#client.applyRemote(frame.op, isMineFirst);
    const whole = this.#rejoin(frame.op, drawn, screen, mine);
    const cut = this.#cutAgain(frame, text, { whole, screen });
    this.#client.applyLocal(cut);
    const onScreen = compose(whole, cut);
    this.carry(onScreen);
    return onScreen;
  }

  /** Letters that others took out while the person was cutting them are cut again once they are back. */
  #cutAgain(
    frame: DocOpFrame,
    text: string,
    { whole, screen }: { whole: TextOp; screen: string },
  ): TextOp {
    const { clientOpId, op } = frame;
    if (isTakenOut(frame)) {
      const taken = { all: deletedBy(op, text), left: deletedBy(whole, screen) };
      if (taken.all !== taken.left) this.#cut.set(clientOpId.slice(0, -OUT.length), taken);
    }
    const taken = this.#cut.get(clientOpId);
    this.#cut.delete(clientOpId);
    return taken ? withoutCut(whole, taken) : [];
  }

  /** Brings the end of the person's word back over what has come in between. */
  #rejoin(op: TextOp, drawn: TextOp, screen: string, mine: readonly TextOp[]): TextOp {
    const between = insertsIn(drawn).find(
      ({ from, text }) =>
        from < this.#end &&
        (from > this.#start ||
          (from === this.#start && (isNextLine(text, screen, from) || isMarked(screen, from)))),
    );
    if (!between) return drawn;
    const { from, at, text: theirs } = between;
    const end = screen.slice(from, this.#end);
    const late = this.#lateLetters(op, end, mine);
    const after = apply(screen, drawn);
    const move = [at, end, theirs.length, { d: end.length }];
    // The word is whole when all looks as if the person had been there first.
    const [, mineFirst] = transform(mine.reduce(compose, []), op);
    const canMove =
      !isMark(theirs, screen, from) &&
      (late !== undefined || isUnsent(end, from, mine)) &&
      after.startsWith(end, at + theirs.length) &&
      apply(after, move) === apply(screen, mineFirst);
    if (!canMove) {
      // What is typed from here on is another word.
      this.#start = from;
      return drawn;
    }
    this.#client.applyLocal(move);
    if (late) this.#takeOut(late);
    return mineFirst;
  }

  /** The letters at the beginning of `end` that are on their way: they will land behind what came in. */
  #lateLetters(op: TextOp, end: string, [sent = [], ...waiting]: readonly TextOp[]) {
    // One word at a time is out.
    if (waiting.length > 1) return undefined;
    const places = insertsIn(op).map(({ from }) => from);
    return insertsIn(sent).find(({ from, text }) => places.includes(from) && end.startsWith(text))
      ?.text;
  }

  /** Takes letters out that are on their way. What waits puts them back. */
  #takeOut(letters: string): void {
    const { inflight: sent = [] } = this.#client;
    const { at = 0 } = insertsIn(sent).find(({ text }) => text === letters) ?? {};
    this.#out = letters;
    this.#client.sendAhead([at, { d: letters.length }], [at, letters]);
  }
}

/** Whether a new line has come in where the person goes on with the words before it. */
const isNextLine = (text: string, screen: string, at: number) =>
  text.startsWith("\n") && at > 0 && screen[at - 1] !== "\n" && screen[at] !== "\n";

/** Whether the line begins there, with what makes it something. */
const isMarked = (screen: string, at: number) =>
  lineStart(screen, at) === at && marksAt(screen, at) > at;

/** What makes a line something stays before all its words. */
const isMark = (text: string, screen: string, at: number) =>
  marksAt(screen, lineStart(screen, at)) === at && marksAt(text, 0) > 0;

/** None of it has gone out yet: it can still go out at its place. */
const isUnsent = (end: string, from: number, [, ...waiting]: readonly TextOp[]) =>
  insertsIn(waiting.at(-1) ?? []).some(({ at, text }) => at === from && text.startsWith(end));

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
