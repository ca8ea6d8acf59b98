import { readValues, Variant, writeValues } from "./bus-values.ts";

const KINDS = ["none", "call", "answer", "error", "signal"] as const;

/** What one program says to another over the bus. */
export interface BusMessage {
  kind: (typeof KINDS)[number];
  /** Counts the messages of its sender; an answer names it in `answers`. */
  number: number;
  wantsAnswer: boolean;
  path: string;
  interface: string;
  member: string;
  /** The name of an error. */
  error: string;
  answers: number;
  to: string;
  from: string;
  /** The types of `values`, as D-Bus writes them: "su" for a string and a number. */
  types: string;
  values: unknown[];
}

/** The header's fields by the number that each has, with their types. */
const FIELDS = [
  ["path", "o"],
  ["interface", "s"],
  ["member", "s"],
  ["error", "s"],
  ["answers", "u"],
  ["to", "s"],
  ["from", "s"],
  ["types", "g"],
] as const;

const LITTLE_END_FIRST = "l".charCodeAt(0);
const NO_ANSWER = 1;
const VERSION = 1;
const HEADER = "yyyyuua(yv)";
/** Up to the length of the list of fields, which ends it. */
const HEADER_START_BYTES = 16;

export function writeMessage(message: Partial<BusMessage>): Buffer {
  const { kind = "none", wantsAnswer, number, types = "", values = [] } = message;
  const body = writeValues(types, values);
  const fields = FIELDS.flatMap(([name, type], at) =>
    message[name] ? [[at + 1, new Variant(type, message[name])]] : [],
  );
  const flags = wantsAnswer ? 0 : NO_ANSWER;
  const start = [LITTLE_END_FIRST, KINDS.indexOf(kind), flags, VERSION, body.length, number];
  const header = writeValues(HEADER, [...start, fields]);
  return Buffer.concat([header, Buffer.alloc(gapAfter(header.length)), body]);
}

/** Cuts what the bus sends into messages. */
export class MessageReader {
  #rest: Buffer = Buffer.alloc(0);

  /** The messages that are whole with this piece. */
  take(piece: Buffer): BusMessage[] {
    this.#rest = Buffer.concat([this.#rest, piece]);
    const messages: BusMessage[] = [];
    for (let size = sizeOf(this.#rest); size <= this.#rest.length; size = sizeOf(this.#rest)) {
      messages.push(readMessage(this.#rest.subarray(0, size)));
      this.#rest = this.#rest.subarray(size);
    }
    return messages;
  }
}

function sizeOf(begun: Buffer): number {
  if (begun.length < HEADER_START_BYTES) return HEADER_START_BYTES;
  const header = HEADER_START_BYTES + begun.readUInt32LE(HEADER_START_BYTES - 4);
  return header + gapAfter(header) + begun.readUInt32LE(4);
}

function readMessage(bytes: Buffer): BusMessage {
  const [, kind, flags, , bodyLength, number, list] = readValues(HEADER, bytes);
  const fields = new Map<unknown, unknown>(Array.isArray(list) ? list : []);
  const field = (name: (typeof FIELDS)[number][0]) => {
    const found = fields.get(FIELDS.findIndex(([each]) => each === name) + 1);
    return found instanceof Variant ? found.value : undefined;
  };
  const text = (name: (typeof FIELDS)[number][0]) => String(field(name) ?? "");
  const types = text("types");
  return {
    kind: KINDS[Number(kind)] ?? "none",
    number: Number(number),
    wantsAnswer: (Number(flags) & NO_ANSWER) === 0,
    path: text("path"),
    interface: text("interface"),
    member: text("member"),
    error: text("error"),
    answers: Number(field("answers") ?? 0),
    to: text("to"),
    from: text("from"),
    types,
    values: readValues(types, bytes.subarray(bytes.length - Number(bodyLength))),
  };
}

/** A body begins at a multiple of 8 bytes. */
function gapAfter(length: number): number {
  return -length & 7;
}
