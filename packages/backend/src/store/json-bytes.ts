const encoder = new TextEncoder();

/** A value on its way to another thread: its bytes are handed over, where a text would be copied. */
export function jsonBytes(value: unknown): JsonBytes {
  return encoder.encode(JSON.stringify(value ?? null));
}

export type JsonBytes = Uint8Array<ArrayBuffer>;

export function parsedBytes({ buffer }: JsonBytes): unknown {
  return JSON.parse(Buffer.from(buffer).toString());
}
