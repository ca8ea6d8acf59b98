/**
 * Values as D-Bus writes them. A type has one letter or begins with it: "a{sv}" is a list of pairs
 * of a text and a value of any type. Each value begins at a multiple of its type's alignment.
 * Numbers stand in the order of this computer, little end first.
 */

/** A value that carries its type, where D-Bus asks for one ("v"). */
export class Variant {
  readonly type: string;
  readonly value: unknown;

  constructor(type: string, value: unknown) {
    this.type = type;
    this.value = value;
  }
}

/** A value begins at a multiple of so many bytes, by its type. For numbers it is their size as well. */
const ALIGNMENT = new Map(
  Object.entries({ y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, "(": 8, "{": 8 }),
);
const USUAL_ALIGNMENT = 4;

const READ_NUMBER = new Map<string, (from: Buffer, at: number) => unknown>([
  ["y", (from, at) => from.readUInt8(at)],
  ["b", (from, at) => from.readUInt32LE(at) !== 0],
  ["n", (from, at) => from.readInt16LE(at)],
  ["q", (from, at) => from.readUInt16LE(at)],
  ["i", (from, at) => from.readInt32LE(at)],
  ["u", (from, at) => from.readUInt32LE(at)],
  ["h", (from, at) => from.readUInt32LE(at)],
  ["x", (from, at) => from.readBigInt64LE(at)],
  ["t", (from, at) => from.readBigUInt64LE(at)],
  ["d", (from, at) => from.readDoubleLE(at)],
]);

/** How a number is written, by its D-Bus type. Only the types that the app sends. */
const WRITE_NUMBER = new Map<string, (to: Buffer, value: unknown) => unknown>([
  ["y", (to, value) => to.writeUInt8(Number(value))],
  ["b", (to, value) => to.writeUInt32LE(value ? 1 : 0)],
  ["i", (to, value) => to.writeInt32LE(Number(value))],
  ["u", (to, value) => to.writeUInt32LE(Number(value))],
  ["x", (to, value) => to.writeBigInt64LE(BigInt(Number(value)))],
]);

/** The single types of a row of them: "sa{sv}" is "s" and "a{sv}". */
export function typesIn(row: string): string[] {
  const types: string[] = [];
  for (let at = 0; at < row.length; at += types.at(-1)?.length ?? 1) {
    types.push(row.slice(at, endOfType(row, at)));
  }
  return types;
}

function endOfType(row: string, at: number): number {
  if (at >= row.length) throw new Error(`"${row}" ends in the middle of a type.`);
  if (row[at] === "a") return endOfType(row, at + 1);
  if (row[at] !== "(" && row[at] !== "{") return at + 1;
  let end = at + 1;
  while (row[end] !== ")" && row[end] !== "}") end = endOfType(row, end);
  return end + 1;
}

/** The types between the brackets. */
function partsOf(type: string): string[] {
  return typesIn(type.slice(1, -1));
}

function alignmentOf(type: string): number {
  return ALIGNMENT.get(type.charAt(0)) ?? USUAL_ALIGNMENT;
}

/** Writes values behind each other. Structures are lists; lists of pairs are objects. */
export function writeValues(types: string, values: readonly unknown[]): Buffer {
  const writer = new Writer();
  for (const [at, type] of typesIn(types).entries()) writer.add(type, values[at]);
  return writer.written();
}

class Writer {
  readonly #pieces: Uint8Array[] = [];
  #length = 0;

  written(): Buffer {
    return Buffer.concat(this.#pieces);
  }

  add(type: string, value: unknown): void {
    this.#align(alignmentOf(type));
    const writeNumber = WRITE_NUMBER.get(type);
    if (writeNumber) {
      const bytes = Buffer.alloc(alignmentOf(type));
      writeNumber(bytes, value);
      this.#put(bytes);
    } else if (type === "s" || type === "o" || type === "g") {
      const text = Buffer.from(`${value}\0`);
      this.add(type === "g" ? "y" : "u", text.length - 1);
      this.#put(text);
    } else if (type === "v" && value instanceof Variant) {
      this.add("g", value.type);
      this.add(value.type, value.value);
    } else if (type.startsWith("a")) {
      this.#addList(type.slice(1), value);
    } else if (Array.isArray(value)) {
      for (const [at, part] of partsOf(type).entries()) this.add(part, value[at]);
    } else {
      throw new Error(`The value of type "${type}" is none.`);
    }
  }

  /** Its length in bytes stands before it, without the gap to its first entry. */
  #addList(type: string, value: unknown): void {
    const length = Buffer.alloc(4);
    this.#put(length);
    this.#align(alignmentOf(type));
    const from = this.#length;
    if (type === "y" && value instanceof Uint8Array) this.#put(value);
    else for (const entry of entriesOf(value)) this.add(type, entry);
    length.writeUInt32LE(this.#length - from);
  }

  #align(to: number): void {
    const gap = -this.#length & (to - 1);
    if (gap > 0) this.#put(Buffer.alloc(gap));
  }

  #put(bytes: Uint8Array): void {
    this.#pieces.push(bytes);
    this.#length += bytes.length;
  }
}

function entriesOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : Object.entries(value ?? {});
}

/** Reads values that begin at a multiple of 8 bytes. */
export function readValues(types: string, from: Buffer): unknown[] {
  const reader = new Reader(from);
  return typesIn(types).map((type) => reader.next(type));
}

class Reader {
  readonly #from: Buffer;
  #at = 0;

  constructor(from: Buffer) {
    this.#from = from;
  }

  next(type: string): unknown {
    this.#align(alignmentOf(type));
    const readNumber = READ_NUMBER.get(type);
    if (readNumber) {
      const value = readNumber(this.#from, this.#at);
      this.#at += alignmentOf(type);
      return value;
    }
    if (type === "s" || type === "o") return this.#text(this.#size());
    if (type === "g") return this.#text(this.#take(1).readUInt8());
    if (type === "v") {
      const inner = String(this.next("g"));
      return new Variant(inner, this.next(inner));
    }
    if (type.startsWith("a")) return this.#list(type.slice(1));
    return partsOf(type).map((part) => this.next(part));
  }

  #list(type: string): unknown {
    const size = this.#size();
    this.#align(alignmentOf(type));
    if (type === "y") return this.#take(size);
    const end = this.#at + size;
    const entries: unknown[] = [];
    while (this.#at < end) entries.push(this.next(type));
    if (!type.startsWith("{")) return entries;
    return Object.fromEntries(entries.map((pair) => (Array.isArray(pair) ? pair : [])));
  }

  #size(): number {
    return this.#take(4).readUInt32LE();
  }

  #text(length: number): string {
    return this.#take(length + 1).toString("utf8", 0, length);
  }

  #take(length: number): Buffer {
    const taken = this.#from.subarray(this.#at, this.#at + length);
    if (taken.length < length) throw new Error("A message of the bus ends too early.");
    this.#at += length;
    return taken;
  }

  #align(to: number): void {
    this.#at += -this.#at & (to - 1);
  }
}
