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
import { type HalfMark, halfMarkAt, isTaken, withoutMarks } from "./half-mark.ts";
import {
  changesMarks,
  clashingMarks,
  type Edited,
  type MarkClash,
  withItemsApart,
  withoutMine,
  withTheirs,
} from "./line-marks.ts";
import { insertsIn, UndoSteps } from "./undo-steps.ts";
import { editId, type InHand, WholeWords } from "./whole-words.ts";

/** Landed edits that are remembered: a caret that was reported before them is not placed. */
export const LANDED_MAX = 500;
/** Of more edits that were not drawn, the first ones count as one. */
const UNDRAWN_MAX = 20;

export interface TextSelection {
  anchor: number;
  head: number;
}

/** Somebody else's caret in the text on screen. */
export interface DocCaret extends TextSelection {
  principalId: string;
  label: string;
}

interface Other extends Partial<TextSelection> {
  label: string;
  /** The revision at which the caret was placed last; -1 when it never was. */
  at: number;
}

/** What did not get through to the server, to go on with later. */
export interface UnsentEdits {
  revision: number;
  /** The text on screen, with them. */
  text: string;
  /** The edit on its way, as it was sent. */
  inflight: DocEdit;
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
 */
export class DocSession {
  readonly #me: string;
  readonly #client: OtClient;
  readonly #makeId: () => string;
  #nextId: string;
  /** The newest edits in the server's order, everybody's. */
  #landed: Pick<DocOpFrame, "revision" | "op">[] = [];
  readonly #others = new Map<string, Other>();
  readonly #steps: UndoSteps;
  readonly #words: WholeWords;
  /** What the person is typing while it can still become a mark. Until then it is held back. */
  halfMark: HalfMark | undefined;
  /**
   * The screen is drawn a moment after an edit of others, and the person may type before: these are the
   * edits that it may lack, the oldest first, each with the text before it.
   */
  #undrawn: { from: string; op: TextOp }[] = [];
  /**
   * The one edit that is on its way: the stream has not told it yet. To send again unchanged when nobody
   * heard it: it lands once.
   */
  inflight: DocEdit | undefined;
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

  /** Everything has landed, and nothing that the person cut is about to come back. */
  get isSettled(): boolean {
    return !this.pending && this.#words.inHand.cut.length === 0;
  }

  get unsent(): UnsentEdits | undefined {
    const { text, revision } = this;
    const ops = this.#client.unacknowledged;
    const [first] = ops;
    if (!first) return undefined;
    const isHeld = !this.inflight;
    const inflight = this.inflight ?? { revision, op: first, clientOpId: this.#nextId };
    const landed = this.#landedText;
    const back = landed === undefined ? undefined : invert(landed, ops.reduce(compose, []));
    const { inHand } = this.#words;
    // An edit that is held has not gone out yet; whoever sends it, it lands once.
    const nextId = isHeld ? this.#makeId() : this.#nextId;
    return { text, revision, inflight, ops, nextId, back, inHand };
  }

  get carets(): DocCaret[] {
    return [...this.#others].flatMap(([principalId, { label, anchor, head }]) =>
      anchor === undefined || head === undefined ? [] : { principalId, label, anchor, head },
    );
  }

  /**
   * Takes the person's whole new text. `from` is the text that they changed, should it be older than
   * the one here: what came in since then stays.
   */
  edit(next: string, selection?: TextSelection, from = this.text): void {
    const made = fromWordDiff(from, next.toWellFormed(), selection?.head);
    let [op, since] = withNews(made, this.#since(from), from);
    if (selection) this.selection = movedBy(since, selection);
    if (op.length === 0) return;
    const late = this.#lateMark(op);
    if (late) [op, since] = [late.op, compose(since, late.since)];
    else this.#followMark(op);
    if (op.length > 0) {
      this.#steps.note(this.text, op);
      this.#applyOwn(op);
    }
    // The screen shows `next` until it is drawn again.
    if (since.length > 0) this.#undrawn = [{ from: next, op: since }];
  }

  /** Takes a text in which only the numbers of lists differ from `from`: that is no step to take back. */
  order(next: string, from: string): void {
    const [op, since] = withNews(fromWordDiff(from, next), this.#since(from), from);
    this.#steps.carry(op);
    this.#applyOwn(op);
    if (since.length > 0) this.#undrawn = [{ from: next, op: since }];
  }

  #followMark(op: TextOp): void {
    const { halfMark } = this;
    const last = halfMark && { ...halfMark, from: transformPosition(halfMark.from, op) };
    const isTyped = last || insertsIn(op).length > 0;
    const after = apply(this.text, op);
    this.halfMark = isTyped ? halfMarkAt(after, caretAfter(op) ?? 0, last) : undefined;
  }

  /**
   * When somebody else was first to make the line something, the person's mark goes. Answers what is left
   * of the edit that goes on behind it, and what leads there from the text after the whole edit.
   */
  #lateMark(edit: TextOp): { op: TextOp; since: TextOp } | undefined {
    const { text, halfMark: mark } = this;
    const gone = this.#dropMark();
    if (!mark || !gone) return undefined;
    const [from = 0, to = 0] = [mark.from, mark.to].map((at) => transformPosition(at, edit));
    // The editor may have made a mark of what is gone: only words that were typed behind it count.
    const typed = apply(text, edit).slice(from, Math.max(to, caretAfter(edit) ?? 0));
    const words = withoutMarks(typed);
    const op = words ? [mark.from, words] : [];
    return { op, since: [gone, op].reduce(compose, invert(text, edit)) };
  }

  /** What the person types stays here while it can still become a mark; this sends it as it is. */
  letGo(): void {
    this.#dropMark();
    this.halfMark = undefined;
    this.#client.letGo();
  }

  /** Takes out a mark that is over, if somebody else has made the line something before. */
  #dropMark(): TextOp | undefined {
    const half = this.halfMark;
    if (!half?.isOver || !isTaken(half, this.text)) return undefined;
    const gone = [half.from, { d: half.to - half.from }];
    this.#amend(gone);
    this.#redraw(gone);
    this.halfMark = undefined;
    return gone;
  }

  canStep(direction: "back" | "forth"): boolean {
    return this.#steps.can(direction);
  }

  /** Takes back the person's last step here, or does it again. False when there is none. */
  step(direction: "back" | "forth"): boolean {
    const op = this.#steps.step(direction, this.text);
    if (!op) return false;
    this.halfMark = undefined;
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
    this.#remember(revision, op);
    if (hasLanded && onScreen.length === 0) return false;
    this.#redraw(onScreen);
    if (principalId !== this.#me) this.#placeWriter(principalId, onScreen, revision);
    return true;
  }

  /** Changes the text on screen by something that the person has not typed. */
  #redraw(op: TextOp): void {
    this.#noteUndrawn(op);
    this.text = apply(this.text, op);
    this.selection = movedBy(op, this.selection);
    this.#steps.carry(op);
    this.#moveOthers(op);
    const half = this.halfMark;
    if (!half) return;
    const from = transformPosition(half.from, op, true);
    this.halfMark = { ...half, from, to: Math.max(from, transformPosition(half.to, op)) };
  }

  /** An own edit has landed. Answers what that changes on screen. */
  #land(frame: DocOpFrame, before: string | undefined): TextOp {
    const cut = before === undefined ? [] : this.#words.land(frame, before);
    this.inflight = undefined;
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
    const { op: mine } = this.#ownAfter([]);
    const clashes = this.#clashesWith(theirs, before);
    this.#steps.leave(clashes.flatMap(({ mine, isMine }) => (isMine ? [] : mine)));
    // A mark goes before the words of others, but not before their mark.
    const half = this.halfMark;
    const isMineFirst = half && !isTaken(half, this.text) && !changesMarks(before, theirs);
    let onScreen = this.#amend(withoutMine(clashes));
    const come = this.#words.join(frame, before, apply(this.text, onScreen), isMineFirst);
    onScreen = compose(onScreen, come);
    onScreen = compose(onScreen, this.#amend(withTheirs(clashes, this.#ownAfter(onScreen))));
    const after = this.#ownAfter(onScreen);
    const whole = { ...after, op: compose(op, after.op) };
    return compose(onScreen, this.#amend(withItemsApart(before, [mine, op], whole)));
  }

  /** The lines that both have made something else. A mark that is still being typed makes nothing yet. */
  #clashesWith(theirs: Edited, before: string): MarkClash[] {
    const half = this.halfMark;
    if (!half) return clashingMarks(before, theirs, this.#ownAfter([]));
    const { op, text } = this.#ownAfter([]);
    const withoutHalf = [half.from, { d: half.to - half.from }];
    const mine = { op: compose(op, withoutHalf), text: apply(text, withoutHalf) };
    return clashingMarks(before, theirs, mine).filter((clash) => clash.mine.to <= half.from);
  }

  /** What the person has typed and the server has not told yet, and the text with it once `op` is drawn. */
  #ownAfter(op: TextOp): Edited {
    return { op: this.#client.unacknowledged.reduce(compose, []), text: apply(this.text, op) };
  }

  /** Adds to the person's edits what they have not typed, and answers it. */
  #amend(op: TextOp): TextOp {
    this.#client.applyLocal(op);
    this.#words.carry(op);
    return op;
  }

  /** Where the person's selection belongs now that stood so in `from`, the text last drawn. */
  follow({ anchor, head }: TextSelection, from: string): TextSelection {
    const since = this.#since(from);
    // What others write at its edges is not selected.
    return {
      anchor: transformPosition(anchor, since, anchor < head),
      head: transformPosition(head, since, head < anchor),
    };
  }

  /** Takes the stream's list of everybody else who has the doc open. */
  presence(people: readonly DocPresencePerson[]): void {
    const present = new Set<string>();
    for (const { principalId, label, selection } of people) {
      present.add(principalId);
      const known = this.#others.get(principalId);
      const placed = selection && (known?.at ?? -1) <= selection.revision && this.#place(selection);
      const caret = placed ? { ...placed, at: selection.revision } : { at: -1, ...known };
      this.#others.set(principalId, { ...caret, label });
    }
    for (const id of this.#others.keys()) if (!present.has(id)) this.#others.delete(id);
  }

  /** Where an offset in the server's text at a revision stands on screen, if that can be told. */
  #fromServer(position: number, revision: number): number | undefined {
    const since = this.#landed.filter((edit) => edit.revision > revision);
    if (revision > this.revision || since.length !== this.revision - revision) return undefined;
    const ops = [...since.map(({ op }) => op), ...this.#client.unacknowledged];
    const moved = ops.reduce((at, op) => transformPosition(at, op), position);
    return Math.min(Math.max(moved, 0), this.text.length);
  }

  /** Carries the carets of others through an edit of the text on screen. */
  #moveOthers(op: TextOp): void {
    for (const [id, other] of this.#others) {
      const { anchor, head } = other;
      if (anchor === undefined || head === undefined) continue;
      this.#others.set(id, { ...other, ...movedBy(op, { anchor, head }) });
    }
  }

  /** Whoever wrote has their caret behind it. */
  #placeWriter(principalId: string, op: TextOp, revision: number): void {
    const caret = caretAfter(op);
    if (caret === undefined) return;
    const label = this.#others.get(principalId)?.label ?? "";
    this.#others.set(principalId, { label, anchor: caret, head: caret, at: revision });
  }

  #remember(revision: number, op: TextOp): void {
    this.#landed = [...this.#landed, { revision, op }].slice(-LANDED_MAX);
  }

  #applyOwn(op: TextOp): void {
    this.#words.note(op);
    this.#undrawn = [];
    this.text = apply(this.text, op);
    this.#moveOthers(op);
    if (this.halfMark) this.#client.hold();
    this.#client.applyLocal(op);
    if (!this.halfMark) this.#client.letGo();
  }

  #noteUndrawn(op: TextOp): void {
    const [first, second, ...later] = [...this.#undrawn, { from: this.text, op }];
    if (first && second && later.length + 2 > UNDRAWN_MAX) {
      this.#undrawn = [{ from: first.from, op: compose(first.op, second.op) }, ...later];
    } else this.#undrawn.push({ from: this.text, op });
  }

  /** The edit that led from a text that was drawn to the one here. */
  #since(from: string): TextOp {
    if (from === this.text) return [];
    const drawn = this.#undrawn.findLastIndex((edit) => edit.from === from);
    if (drawn < 0) return fromDiff(from, this.text);
    return this.#undrawn.slice(drawn).reduce((since: TextOp, { op }) => compose(since, op), []);
  }

  #place({ anchor, head, revision }: TextSelection & { revision: number }) {
    const [from, to] = [this.#fromServer(anchor, revision), this.#fromServer(head, revision)];
    return from === undefined || to === undefined ? undefined : { anchor: from, head: to };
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

function movedBy(op: TextOp, { anchor, head }: TextSelection): TextSelection {
  return { anchor: transformPosition(anchor, op), head: transformPosition(head, op) };
}

/** Behind the last thing that an edit changed, in the text after it. */
export function caretAfter(op: TextOp): number | undefined {
  let at = 0;
  let end: number | undefined;
  for (const part of op) {
    if (typeof part === "number") {
      at += part;
      continue;
    }
    if (typeof part === "string") at += part.length;
    end = at;
  }
  return end;
}

let idsMade = 0;

export function newClientOpId(now = Date.now, random = Math.random): string {
  idsMade += 1;
  return [now().toString(36), idsMade.toString(36), random().toString(36).slice(2, 10)].join("-");
}

/** The line, from 1, on which an offset falls. */
export function lineOf(text: string, position: number): number {
  return text.slice(0, Math.max(position, 0)).split("\n").length;
}
