/**
 * One edit of a shared text: a number keeps that many characters, a text is inserted, `d` deletes.
 * What follows the last part is kept. Characters are UTF-16 units.
 *
 * Every operation made here has one form: no empty parts, none beside another of its kind, an
 * insert before a delete at the same place, no keep at the end. The empty list changes nothing.
 */
export type TextOp = readonly TextOpPart[];
type TextOpPart = number | string | { readonly d: number };

/** An operation that does not fit its text, or an acknowledgement that nothing waits for. */
export class OtError extends Error {
  override readonly name = "OtError";
}

/** Whether something from outside is an operation. */
export function isTextOp(value: unknown): value is TextOp {
  return Array.isArray(value) && value.every(isPart);
}

function isPart(part: unknown): part is TextOpPart {
  if (typeof part === "string") return true;
  const isDelete = typeof part === "object" && part !== null && "d" in part;
  const length = isDelete ? part.d : part;
  return typeof length === "number" && Number.isSafeInteger(length) && length >= 0;
}

export function apply(text: string, op: TextOp): string {
  let at = 0;
  let after = "";
  for (const part of op) {
    if (typeof part === "string") {
      after += part;
      continue;
    }
    const start = at;
    at += lengthOf(part);
    if (typeof part === "number") after += text.slice(start, at);
  }
  if (at > text.length) {
    throw new OtError(`the operation covers ${at} characters but the text has ${text.length}`);
  }
  return after + text.slice(at);
}

/**
 * Two operations on the same text, each made to fit after the other: `a`, then the second, gives
 * what `b`, then the first, gives. Always pass the one that is earlier in the server's order as
 * `a`: where both insert at one place its text goes first, on every computer.
 */
export function transform(a: TextOp, b: TextOp): [TextOp, TextOp] {
  const left = new Cursor(a);
  const right = new Cursor(b);
  const leftAfter = new Composition();
  const rightAfter = new Composition();
  while (!left.isDone || !right.isDone) {
    if (typeof left.part === "string") {
      rightAfter.push(left.length);
      leftAfter.push(left.take());
    } else if (typeof right.part === "string") {
      leftAfter.push(right.length);
      rightAfter.push(right.take());
    } else {
      const length = Math.min(left.length, right.length);
      const ofLeft = left.take(length);
      const ofRight = right.take(length);
      // What the other side deletes is gone already.
      if (typeof ofRight === "number") leftAfter.push(ofLeft);
      if (typeof ofLeft === "number") rightAfter.push(ofRight);
    }
  }
  return [leftAfter.finish(), rightAfter.finish()];
}

/** One operation that does what `a`, then `b`, do. */
export function compose(a: TextOp, b: TextOp): TextOp {
  const first = new Cursor(a);
  const second = new Cursor(b);
  const both = new Composition();
  while (!first.isDone || !second.isDone) {
    if (typeof first.part === "object") {
      both.push(first.take());
    } else if (typeof second.part === "string") {
      both.push(second.take());
    } else {
      const length = Math.min(first.length, second.length);
      const ofFirst = first.take(length);
      const ofSecond = second.take(length);
      if (typeof ofSecond === "number") both.push(ofFirst);
      else if (typeof ofFirst === "number") both.push(ofSecond);
    }
  }
  return both.finish();
}

/** The operation that takes another one back; `text` is what that one was applied to. */
export function invert(text: string, op: TextOp): TextOp {
  let at = 0;
  const back = new Composition();
  for (const part of op) {
    if (typeof part === "string") {
      back.push({ d: part.length });
      continue;
    }
    const start = at;
    at += lengthOf(part);
    back.push(typeof part === "number" ? part : text.slice(start, at));
  }
  return back.finish();
}

/**
 * Where a caret lands after an operation. A person's own insert at the caret moves it
 * (`insertAfter`), somebody else's leaves it.
 */
export function transformPosition(position: number, op: TextOp, insertAfter = false): number {
  let at = 0;
  let moved = position;
  for (const part of op) {
    if (at > position) break;
    if (typeof part === "string") {
      if (at < position || insertAfter) moved += part.length;
      continue;
    }
    if (typeof part === "object") moved -= Math.min(part.d, position - at);
    at += lengthOf(part);
  }
  return Math.max(0, moved);
}

function lengthOf(part: TextOpPart): number {
  if (typeof part === "object") return part.d;
  return typeof part === "string" ? part.length : part;
}

/** Reads an operation piece by piece; behind its end it keeps whatever there is. */
class Cursor {
  readonly #op: TextOp;
  #index = 0;
  part: TextOpPart | undefined;
  /** What is left of the current part. */
  length = Number.POSITIVE_INFINITY;

  constructor(op: TextOp) {
    this.#op = op;
    this.#goTo(0);
  }

  get isDone(): boolean {
    return this.part === undefined;
  }

  /** The next piece of the current part, all that is left of it when no length is given. */
  take(length = this.length): TextOpPart {
    const { part } = this;
    if (part === undefined) return length;
    const start = lengthOf(part) - this.length;
    this.length -= length;
    if (this.length <= 0) this.#goTo(this.#index + 1);
    if (typeof part === "string") return part.slice(start, start + length);
    return typeof part === "object" ? { d: length } : length;
  }

  #goTo(index: number): void {
    this.#index = index;
    this.part = this.#op[index];
    this.length = this.part === undefined ? Number.POSITIVE_INFINITY : lengthOf(this.part);
  }
}

/** Joins parts into an operation of the one form. */
export class Composition {
  readonly #parts: TextOpPart[] = [];

  push(part: TextOpPart): void {
    if (lengthOf(part) === 0) return;
    const last = this.#parts.at(-1);
    if (typeof part === "string" && typeof last === "object") {
      this.#parts.pop();
      this.push(part);
      this.#parts.push(last);
    } else if (last !== undefined && typeof last === typeof part) {
      this.#parts[this.#parts.length - 1] = joined(last, part);
    } else {
      this.#parts.push(part);
    }
  }

  /** Goes on with an operation that was made for the next `length` characters alone. */
  append(op: TextOp, length: number): void {
    let kept = length;
    for (const part of op) {
      this.push(part);
      if (typeof part !== "string") kept -= lengthOf(part);
    }
    this.push(kept);
  }

  finish(): TextOp {
    return typeof this.#parts.at(-1) === "number" ? this.#parts.slice(0, -1) : this.#parts;
  }
}

function joined(one: TextOpPart, other: TextOpPart): TextOpPart {
  if (typeof one === "string") return `${one}${other}`;
  const length = lengthOf(one) + lengthOf(other);
  return typeof one === "object" ? { d: length } : length;
}
