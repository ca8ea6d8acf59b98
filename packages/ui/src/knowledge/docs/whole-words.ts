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
import { carried, LINE_END, type Stretch, withTyped } from "./typed-stretches.ts";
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
 * A line break ends the word, so that what others write behind it stays in its line: "ab", Enter and "c" beside
 * an "x" are the lines "abx" and "c".
 *
 * Each letter is at one place or in one hand. When somebody cuts the "b" while it is out, or on its way,
 * there are two who know: its writer sees that less went out than was sent (`land`), and whoever cut it
 * takes it out again once it comes back (`#cutAgain`).
 */
export class WholeWords {
  readonly #client: OtClient;
  /** What the person types, in the text on screen, and before it what not everybody has yet. */
  #typed: readonly Stretch[] = [];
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
    const end = this.#typed.at(-1)?.end ?? 0;
    const isAmongBlanks = /^[ \t]{2,}$/.test(text.slice(from - 1, end));
    return isAmongBlanks && /^[ \t]*\|/.test(text.slice(end)) ? [end, typed] : op;
  }

  /** Notes an edit of the person. */
  note(op: TextOp): void {
    const typed = this.#client.pending ? this.#typed : this.#typed.slice(-1);
    this.#typed = withTyped(typed, op);
  }

  /** Carries what was typed through an edit of others. */
  carry(op: TextOp): void {
    this.#typed = carried(this.#typed, op);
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

  /** Brings the end of the person's words back over what has come in between. */
  #rejoin(op: TextOp, drawn: TextOp, screen: string, mine: readonly TextOp[]): TextOp {
    const inserts = insertsIn(drawn);
    const [between] = this.#typed.flatMap((typed) =>
      inserts.flatMap((theirs, index) => {
        const kept = keptBefore(typed, theirs, screen);
        return kept === undefined ? [] : [{ ...theirs, index, typed, kept }];
      }),
    );
    if (!between) return drawn;
    const { from, at, text: theirs, index, typed, kept } = between;
    const end = screen.slice(from, typed.end);
    const others = compose(drawn, [at, { d: theirs.length }]);
    // Unknown when the person has taken out what stood between two that came in.
    const sent = insertsIn(op);
    const place = sent.length === inserts.length ? sent[index]?.from : undefined;
    const late = place !== undefined && this.#lateLetters(place, end, mine);
    const canMove =
      !isMark(theirs, screen, from) &&
      (late || isUnsent(end, from, mine)) &&
      apply(screen, others).startsWith(end, at);
    if (!canMove) {
      // What is typed from here on is another word.
      this.#typed = this.#typed.map((stretch) =>
        stretch === typed ? { ...typed, start: from } : stretch,
      );
      return drawn;
    }
    const [before, behind] = [theirs.slice(0, kept), theirs.slice(kept)];
    this.#client.applyLocal([at + kept, end, behind.length, { d: end.length }]);
    if (late) this.#takeOut(late, transformPosition(place, op, true));
    return compose(others, [at, before, end.length, behind]);
  }

  /** The letters at the beginning of `end` that are on their way: they will land behind what came in. */
  #lateLetters(place: number, end: string, [sent = [], ...waiting]: readonly TextOp[]) {
    // One word at a time is out.
    if (waiting.length > 1) return undefined;
    const { text = "" } = insertsIn(sent).find(({ from }) => from === place) ?? {};
    if (end.startsWith(text)) return text;
    return text.startsWith(end) ? end : undefined;
  }

  /** Takes letters out that are on their way to a place in the server's text. What waits puts them back. */
  #takeOut(letters: string, place: number): void {
    const at = transformPosition(place, this.#client.inflight ?? []);
    this.#out = letters;
    this.#client.sendAhead([at, { d: letters.length }], [at, letters]);
  }
}

/**
 * How many letters of what others wrote there stay before the person's words; undefined when all do. Whoever else
 * ends the line ends it behind these, unless they have been put in front of all its words.
 */
function keptBefore(
  typed: Stretch,
  { from, text }: { from: number; text: string },
  screen: string,
): number | undefined {
  if (from < typed.start || from >= typed.end) return undefined;
  if (from > typed.start || isMarked(screen, from)) return 0;
  const isInLine = marksAt(screen, lineStart(screen, from)) < from || isLineEnd(screen, typed.end);
  const lineEnd = text.search(LINE_END);
  return isInLine && !typed.isBelow && lineEnd >= 0 ? lineEnd : undefined;
}

const isLineEnd = (text: string, at: number) =>
  `${text.slice(at, at + 4)}\n`.search(LINE_END) === 0;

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
 * before, in them too, and others between them.
 */
function withoutCut(op: TextOp, { all, left }: Taken): TextOp {
  const inserts = insertsIn(op);
  const back = inserts.map(({ text }) => text).join("");
  const [cut] = transform(fromLetterDiff(all, left), fromLetterDiff(all, back));
  let end = 0;
  const between = inserts.flatMap(({ at, text }) => {
    const gap = "\0".repeat(at - end);
    end = at + text.length;
    return [gap, text.length];
  });
  return transform(cut, between)[0];
}
