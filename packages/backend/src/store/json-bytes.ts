const encoder = new TextEncoder();
const LINE_FEED = 0x0a;

export type JsonBytes = Uint8Array<ArrayBuffer>;

/**
 * A value on its way to another thread: its bytes are handed over, where a text would be copied. Each
 * member of its lists has a line of its own. In one text, a single letter beyond Latin-1 would make
 * all of them twice as wide, which takes three times as long to write.
 */
export function jsonBytes(value: unknown): JsonBytes {
  const lists = listsIn(value);
  const lengths = lists.map(([name, members]) => [name, members.length]);
  const rest = lists.length > 0 ? { ...Object(value), ...emptied(lists) } : (value ?? null);
  const members = lists.flatMap(([, list]) =>
    list.map((member) => JSON.stringify(member) ?? "null"),
  );
  return bytesOf([JSON.stringify({ rest, lengths }), ...members]);
}

export function parsedBytes({ buffer }: JsonBytes): unknown {
  const bytes = Buffer.from(buffer);
  let start = 0;
  const next = () => {
    const end = bytes.indexOf(LINE_FEED, start);
    const line = bytes.toString("utf8", start, end);
    start = end + 1;
    return JSON.parse(line);
  };
  const { rest, lengths } = next();
  for (const [name, length] of lengths) rest[name] = Array.from({ length }, next);
  return rest;
}

function listsIn(value: unknown): [string, unknown[]][] {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return [];
  return Object.entries(value).filter(([, field]) => Array.isArray(field));
}

function emptied(lists: [string, unknown[]][]): Record<string, undefined> {
  return Object.fromEntries(lists.map(([name]) => [name, undefined]));
}

function bytesOf(lines: readonly string[]): JsonBytes {
  const length = lines.reduce((sum, line) => sum + Buffer.byteLength(line) + 1, 0);
  const bytes = new Uint8Array(length);
  let end = 0;
  for (const line of lines) {
    end += encoder.encodeInto(line, bytes.subarray(end)).written;
    bytes[end] = LINE_FEED;
    end += 1;
  }
  return bytes;
}
