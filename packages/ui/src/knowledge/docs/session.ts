import {
  apply,
  compose,
  fromDiff,
  fromWordDiff,
  invert,
  isTextOp,
  OtClient,
  OtError,
  type TextOp,
  transform,
  transformPosition,
} from "@quillmere/changes/text-operations.ts";
import type { DocOpFrame, DocPresencePerson } from "@quillmere/schema/procedures/docs.ts";
import type { DocEdit } from "./api.ts";
import { withEmphasisApart } from "./emphasis-apart.ts";
import { HalfMark } from "./half-mark.ts";
import {
  changesMarks,
  type Edited,
  withItemsApart,
  withoutMine,
  withTheirs,
} from "./line-marks.ts";
import { type DocCaret, OthersCarets } from "./others-carets.ts";
import { caretAfter, movedBy, type TextSelection } from "./selection.ts";
import { insertsIn, UndoSteps } from "./undo-steps.ts";
import { Undrawn } from "./undrawn.ts";
import { editId, type InHand, isTakenOut, WholeWords } from "./whole-words.ts";

/** What is not settled with the server, to go on with later. */
export interface UnsentEdits {
  revision: number;
  /** The text on screen, with them. */
  text: string;
  /** The edit on its way, as it was sent. None when only letters that the person cut are about to come back. */
  inflight?: DocEdit;
  /** The id under which the next one goes out: whoever sends it, it lands once. */
  nextId: string;
  /** The server's text at `revision` with these is `text`: what is on its way, then what waits. */
  ops: readonly TextOp[];
  /** Makes the server's text of `text` again. Older versions of the app kept neither this nor `inHand`. */
  back?: TextOp;
  inHand?: InHand;
}

export interface DocSessionOptions {
  text: string;
  revision: number;
  /** The person's principal id; "" when it is not known. */
  me: string;
  send(edit: DocEdit): void;
  makeId?: () => string;
  /** Takes up what an earlier session left. `text` and `revision` are then its own. */
  unsent?: UnsentEdits;
  /** The session on the same doc before this one: the caret and the person's steps back go on. */
  before?: DocSession;
}

/**
 * The window's side of one open doc: the text on screen, the person's selection and everyone else's
 * carets, in step with the server. It holds: `text` is the server's text at `revision` with our own
 * edits on top that the server has not told us yet. Offsets are UTF-16 units of the markdown.
 *
 * The person's edits come in by `edit`, everybody's by `receive`. What makes both fit each other for those
 * who write at one place has files of its own: `whole-words.ts`, `line-marks.ts`, `half-mark.ts`.
 */
export class DocSession {
  readonly #me: string;
  readonly #client: OtClient;
  readonly #makeId: () => string;
  #nextId: string;
  readonly #others = new OthersCarets();
  readonly #steps: UndoSteps;
  readonly #words: WholeWords;
  readonly #halfMark = new HalfMark();
  readonly #undrawn = new Undrawn();
  /**
   * The one edit that is on its way: the stream has not told it yet. To send again unchanged when nobody
   * heard it: it lands once.
   */
  inflight: DocEdit | undefined;
  /** Whether the person typed something of the edit on its way, and of what waits behind it. */
  #hasTyped = { inflight: false, next: false };
  /** The server's text at `revision`; not known when an earlier session left no way back to it. */
  #landedText: string | undefined;
  text: string;
  selection: TextSelection = { anchor: 0, head: 0 };

  constructor({ me, send, makeId = newClientOpId, unsent, before, ...start }: DocSessionOptions) {
    const { text, revision } = unsent ?? start;
    this.text = text;
    this.#landedText = unsent ? unsent.back && apply(text, unsent.back) : text;
    this.#me = me;
    this.inflight = unsent?.inflight;
    if (unsent) this.#hasTyped = { inflight: true, next: true };
    this.#makeId = makeId;
    this.#nextId = unsent?.nextId ?? makeId();
    const sendOp = (madeAt: number, op: TextOp) => {
      const isAhead = this.#client.unacknowledged.length > 1;
      this.inflight = { revision: madeAt, op, clientOpId: editId(this.#nextId, isAhead) };
      if (!isAhead) this.#nextId = makeId();
      send(this.inflight);
    };
    this.#client = new OtClient(revision, sendOp, unsent?.ops);
    this.#words = new WholeWords(this.#client, unsent?.inHand);
    this.#steps = before ? before.#steps : new UndoSteps();
    if (!before) return;
    const since = fromDiff(before.text, text);
    this.#steps.carry(since);
    this.selection = movedBy(since, before.selection);
  }

  get revision(): number {
    return this.#client.revision;
  }

  get pending(): boolean {
    return this.#client.pending;
  }

  /** The last edit stays here until it is clear what the person types, as "#" can become a mark, or `letGo`. */
  get isHeld(): boolean {
    return this.#halfMark.isTyped;
  }

  /** Everything has landed, and nothing that the person cut is about to come back. */
  get isSettled(): boolean {
    return !this.pending && this.#words.inHand.cut.length === 0;
  }

  get unsent(): UnsentEdits | undefined {
    if (this.isSettled) return undefined;
    const { text, revision } = this;
    const ops = this.#client.unacknowledged;
    const [op] = ops;
    const inflight = this.inflight ?? (op && { revision, op, clientOpId: this.#nextId });
    const landed = this.#landedText;
    const back = landed === undefined ? undefined : invert(landed, ops.reduce(compose, []));
    const { inHand } = this.#words;
    // An edit that is held has not gone out yet; whoever sends it, it lands once.
    const nextId = this.inflight ? this.#nextId : this.#makeId();
    return { text, revision, inflight, ops, nextId, back, inHand };
  }

  get carets(): DocCaret[] {
    return this.#others.placed;
  }

  /**
   * Takes the person's whole new text. `from` is the text that they changed, should it be older than
   * the one here: what came in since then stays. Without a selection the change tells its place.
   */
  edit(next: string, selection?: TextSelection, from = this.text): void {
    const made = fromWordDiff(from, next.toWellFormed(), selection?.head);
    const [op, since] = withNews(made, this.#undrawn.since(from, this.text), from);
    if (selection) this.selection = movedBy(since, selection);
    if (op.length === 0) return;
    const { text } = this;
    const late = this.#halfMark.giveWay(text, op);
    if (late) {
      this.#redraw(this.#amend(late.gone));
      this.#type(late.words);
      this.#expectDrawn(next, [since, invert(text, op), late.gone, late.words].reduce(compose));
    } else {
      const typed = selection ? op : this.#words.behindOwn(op, text);
      this.#halfMark.follow(typed, apply(text, typed));
      this.#type(typed);
      const moved = typed === op ? [] : fromDiff(apply(text, op), this.text);
      this.#expectDrawn(next, compose(since, moved));
    }
  }

  /** Takes a text in which only the numbers of lists differ from `from`: that is no step to take back. */
  order(next: string, from: string): void {
    const [op, since] = withNews(
      fromWordDiff(from, next),
      this.#undrawn.since(from, this.text),
      from,
    );
    this.#steps.carry(op);
    this.#applyOwn(op);
    this.#expectDrawn(next, since);
  }

  #type(op: TextOp): void {
    if (op.length === 0) return;
    this.#steps.note(this.text, op);
    this.#applyOwn(op);
  }

  /** The screen shows `next` until it is drawn again. */
  #expectDrawn(next: string, since: TextOp): void {
    if (since.length === 0) return;
    this.#undrawn.clear();
    this.#undrawn.note(next, since);
  }

  /** Sends what is held, as it is. */
  letGo(): void {
    const late = this.#halfMark.giveWay(this.text);
    if (late) this.#redraw(this.#amend(late.gone));
    this.#halfMark.end();
    this.#client.letGo();
  }

  canStep(direction: "back" | "forth"): boolean {
    return this.#steps.can(direction);
  }

  /** Takes back the person's last step here, or does it again. False when there is none. */
  step(direction: "back" | "forth"): boolean {
    const op = this.#steps.step(direction, this.text);
    if (!op) return false;
    this.#halfMark.end();
    this.#applyOwn(op);
    const caret = caretAfter(op) ?? this.selection.head;
    this.selection = { anchor: caret, head: caret };
    return true;
  }

  /**
   * Takes the stream's next edit. True when the text on screen changed: it was somebody else's. Throws
   * an `OtError` when one is missing before it or it does not fit: the text is then read anew.
   */
  receive(frame: DocOpFrame): boolean {
    const { revision, op, principalId, clientOpId } = frame;
    if (revision <= this.revision) return false;
    if (revision !== this.revision + 1 || !isTextOp(op)) throw new OtError("an edit is missing");
    const before = this.#landedText;
    this.#landedText = before === undefined ? undefined : apply(before, op);
    const isMine = this.#me === "" || principalId === this.#me;
    const hasLanded = isMine && clientOpId === this.inflight?.clientOpId;
    const onScreen = hasLanded ? this.#land(frame, before) : this.#takeIn(frame, before);
    this.#others.remember(frame);
    if (hasLanded && onScreen.length === 0) return false;
    this.#redraw(onScreen);
    if (principalId !== this.#me) this.#others.placeWriter(principalId, onScreen, revision);
    return true;
  }

  /** Changes the text on screen by something that the person has not typed. */
  #redraw(op: TextOp): void {
    this.#undrawn.note(this.text, op);
    this.text = apply(this.text, op);
    this.selection = movedBy(op, this.selection);
    this.#steps.carry(op);
    this.#others.carry(op);
    this.#halfMark.carry(op);
  }

  /** An own edit has landed. Answers what that changes on screen. */
  #land(frame: DocOpFrame, before: string | undefined): TextOp {
    const cut = before === undefined ? [] : this.#words.land(frame, before);
    this.inflight = undefined;
    this.#hasTyped = { inflight: this.#hasTyped.next, next: false };
    this.#client.acknowledge();
    return cut;
  }

  /**
   * Somebody else's edit has landed. Answers what that changes on screen. When both made "Low" something else,
   * as "# Low" and "- Low", only the mark that landed stays.
   */
  #takeIn(frame: DocOpFrame, before: string | undefined): TextOp {
    const { op } = frame;
    if (before === undefined) return this.#client.applyRemote(op);
    const theirs = { op, text: this.#landedText ?? "" };
    const mine = this.#ownAfter([]);
    // What only makes two people's marks fit is not made to fit again: both windows would go on for ever.
    const { inflight, next } = this.#hasTyped;
    const mayClash = (inflight || next) && !isTakenOut(frame);
    const clashes = mayClash ? this.#halfMark.clashes(before, theirs, mine) : [];
    this.#steps.leave(clashes.map(({ mine }) => mine));
    // A mark goes before the words of others, but not before their mark.
    const isMineFirst = this.#halfMark.isFirst(this.text) && !changesMarks(before, theirs);
    let onScreen = this.#amend(withoutMine(clashes));
    const come = this.#words.join(frame, before, apply(this.text, onScreen), isMineFirst);
    onScreen = compose(onScreen, come);
    onScreen = compose(onScreen, this.#amend(withTheirs(clashes, this.#ownAfter(onScreen))));
    const apart = withEmphasisApart(apply(this.text, onScreen), onScreen, theirs.text);
    onScreen = compose(onScreen, this.#amend(apart));
    const after = this.#ownAfter(onScreen);
    const both = { op: compose(op, after.op), text: after.text };
    return compose(onScreen, this.#amend(withItemsApart(before, [mine.op, op], both)));
  }

  /** What the person has typed and the server has not told yet, and the text with it once `op` is drawn. */
  #ownAfter(op: TextOp): Edited {
    return { op: this.#client.unacknowledged.reduce(compose, []), text: apply(this.text, op) };
  }

  /** Adds to the person's edits what they have not typed, and answers it. */
  #amend(op: TextOp): TextOp {
    if (op.length === 0) return op;
    this.#client.applyLocal(op);
    this.#words.carry(op);
    return op;
  }

  /** Where the person's selection belongs now that stood so in `from`, the text last drawn. */
  follow({ anchor, head }: TextSelection, from: string): TextSelection {
    const since = this.#undrawn.since(from, this.text);
    // What others write at its edges is not selected.
    return {
      anchor: transformPosition(anchor, since, anchor < head),
      head: transformPosition(head, since, head < anchor),
    };
  }

  /** Takes the stream's list of everybody else who has the doc open. */
  presence(people: readonly DocPresencePerson[]): void {
    const { text, revision } = this;
    const { unacknowledged } = this.#client;
    this.#others.see(people, { text, revision, unacknowledged });
  }

  #applyOwn(op: TextOp): void {
    this.#words.note(op);
    this.#hasTyped[this.inflight ? "next" : "inflight"] = true;
    this.#undrawn.clear();
    this.text = apply(this.text, op);
    this.#others.carry(op);
    if (this.isHeld) this.#client.hold();
    this.#client.applyLocal(op);
    if (!this.isHeld) this.#client.letGo();
  }
}

/**
 * The person's edit of a text, made to fit after the news since, and those after it. Where both are at one
 * place, the person's letter goes on where their caret was, before the news. But a new line behind the end of
 * one goes below all of that.
 */
function withNews(made: TextOp, news: TextOp, text: string): [TextOp, TextOp] {
  const { from, text: typed } = insertsIn(made)[0] ?? { from: 0, text: "" };
  const isBelow = typed.startsWith("\n") && (text[from] ?? "\n") === "\n";
  if (!isBelow) return transform(made, news);
  const [since, op] = transform(news, made);
  return [op, since];
}

let idsMade = 0;

export function newClientOpId(now = Date.now, random = Math.random): string {
  idsMade += 1;
  return [now().toString(36), idsMade.toString(36), random().toString(36).slice(2, 10)].join("-");
}
