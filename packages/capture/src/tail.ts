import { hash } from "node:crypto";
import { type FileHandle, stat } from "node:fs/promises";
import { pipeline } from "node:stream";
import { createZstdDecompress } from "node:zlib";
import { isRecord, type Json } from "./harness/json.ts";
import { shortened } from "./long-strings.ts";
import { openFile } from "./regular-file.ts";

/** Where reading stopped, and how to tell that the file still goes on there. */
export interface Position {
  offset: number;
  inode: number;
  /** Hash of the bytes just before the offset. */
  fingerprint: string;
}

export interface FoundRecord {
  record: Json;
  /** The place of its first byte. */
  offset: number;
}

/** Some whole lines of a file. Everything before `end` has been read. */
export interface Piece {
  records: FoundRecord[];
  end: number;
  /** Places of lines that no record could be made of. */
  broken: number[];
  /** Its last bytes, when it has as many as tell a place in a file. */
  last?: Buffer;
}

const CHUNK_BYTES = 1024 * 1024;
/** Enough to see whose a session is: most files of a computer belong to none of our repositories. */
const FIRST_BYTES = 64 * 1024;
/** A longer line is shortened before it is parsed. */
const LONG_LINE_BYTES = 4 * 1024 * 1024;
const LONGEST_LINE_BYTES = 64 * 1024 * 1024;
const FINGERPRINT_BYTES = 4096;
const LINE_FEED = 0x0a;
const CLOSING_BRACE = 0x7d;

/** Whether a file still has what was read of it; if not, it is read again from the start. */
export async function goesOn(path: string, position: Position): Promise<boolean> {
  if (isPacked(path)) return true;
  const file = await openFile(path);
  try {
    const { size, ino } = await file.stat();
    if (size < position.offset || ino !== position.inode) return false;
    return (await fingerprintAt(file, position.offset)) === position.fingerprint;
  } finally {
    await file.close();
  }
}

/** `last` are the bytes before the offset, if they are known. */
export async function positionAt(path: string, offset: number, last?: Buffer): Promise<Position> {
  if (last) {
    const { ino } = await stat(path);
    return { offset, inode: ino, fingerprint: hash("sha256", last) };
  }
  const file = await openFile(path);
  try {
    const { ino } = await file.stat();
    const fingerprint = isPacked(path) ? "" : await fingerprintAt(file, offset);
    return { offset, inode: ino, fingerprint };
  } finally {
    await file.close();
  }
}

async function fingerprintAt(file: FileHandle, offset: number): Promise<string> {
  const length = Math.min(offset, FINGERPRINT_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset - length);
  return hash("sha256", buffer.subarray(0, bytesRead));
}

function isPacked(path: string): boolean {
  return path.endsWith(".zst");
}

/** Reads whole lines from an offset to the end. `starts` are the ways in which a record can begin. */
export async function* readPieces(
  path: string,
  offset: number,
  starts: readonly string[],
): AsyncGenerator<Piece> {
  let rest: Buffer[] = [];
  let restBytes = 0;
  let lineStart = offset;
  for await (const chunk of chunksOf(path, offset)) {
    const lastFeed = chunk.lastIndexOf(LINE_FEED);
    if (lastFeed === -1) {
      restBytes += chunk.length;
      rest = restBytes > LONGEST_LINE_BYTES ? [] : [...rest, chunk];
      continue;
    }
    const isTooLong = restBytes > LONGEST_LINE_BYTES;
    const from = isTooLong ? chunk.indexOf(LINE_FEED) + 1 : 0;
    const skipped = isTooLong ? restBytes + from : 0;
    if (isTooLong) yield { records: [], end: lineStart + skipped, broken: [lineStart] };
    lineStart += skipped;
    const whole = Buffer.concat([...rest, chunk.subarray(from, lastFeed + 1)]);
    // Only the first line can have begun in an earlier chunk.
    const long = whole.length > LONG_LINE_BYTES ? whole.indexOf(LINE_FEED) + 1 : 0;
    if (long > 0) {
      const piece = recordsIn(await shortened(whole.subarray(0, long)), lineStart, starts);
      yield { ...piece, end: lineStart + long };
    }
    const piece = recordsIn(whole.subarray(long), lineStart + long, starts);
    const isEnough = whole.length >= Math.min(piece.end, FINGERPRINT_BYTES) && !isPacked(path);
    // A copy: the rest of the piece need not wait for its position.
    yield {
      ...piece,
      last: isEnough ? Buffer.from(whole.subarray(-FINGERPRINT_BYTES)) : undefined,
    };
    lineStart += whole.length;
    rest = [chunk.subarray(lastFeed + 1)];
    restBytes = chunk.length - lastFeed - 1;
  }
  const last = restBytes > LONGEST_LINE_BYTES ? undefined : await unfinished(Buffer.concat(rest));
  if (last) {
    yield {
      records: [{ record: last, offset: lineStart }],
      end: lineStart + restBytes,
      broken: [],
    };
  }
}

async function* chunksOf(path: string, offset: number): AsyncGenerator<Buffer> {
  if (!isPacked(path)) {
    const file = await openFile(path);
    try {
      let at = offset;
      for (let length = FIRST_BYTES; ; length = CHUNK_BYTES) {
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, at);
        if (bytesRead === 0) return;
        yield buffer.subarray(0, bytesRead);
        at += bytesRead;
      }
    } finally {
      await file.close();
    }
  }
  let skip = offset;
  const unpacked = createZstdDecompress();
  // Whatever goes wrong reaches the loop below.
  pipeline((await openFile(path)).createReadStream(), unpacked, () => undefined);
  for await (const chunk of unpacked) {
    if (skip < chunk.length) yield chunk.subarray(skip);
    skip = Math.max(0, skip - chunk.length);
  }
}

/** A record whose line feed is still to come. Half of a JSON object never parses. */
async function unfinished(line: Buffer): Promise<Json | undefined> {
  if (line.at(-1) !== CLOSING_BRACE) return undefined;
  return recordFrom(line.length > LONG_LINE_BYTES ? await shortened(line) : line);
}

function recordsIn(bytes: Buffer, offset: number, starts: readonly string[]): Piece {
  const records: FoundRecord[] = [];
  const broken: number[] = [];
  for (let start = 0; start < bytes.length; ) {
    const feed = bytes.indexOf(LINE_FEED, start);
    const line = bytes.subarray(start, feed);
    const found = recordsOfLine(line, offset + start, starts);
    records.push(...found);
    if (found.length === 0 && line.toString("latin1").trim() !== "") broken.push(offset + start);
    start = feed + 1;
  }
  return { records, end: offset + bytes.length, broken };
}

function recordsOfLine(line: Buffer, offset: number, starts: readonly string[]): FoundRecord[] {
  const record = recordFrom(line);
  return record ? [{ record, offset }] : gluedRecords(line, offset, starts);
}

/** A program that died in the middle of a line glues its next record to it. */
function gluedRecords(line: Buffer, offset: number, starts: readonly string[]): FoundRecord[] {
  for (const at of placesOf(starts, line)) {
    const record = recordFrom(line.subarray(at));
    if (!record) continue;
    const before = recordsOfLine(line.subarray(0, at), offset, starts);
    return [...before, { record, offset: offset + at }];
  }
  return [];
}

function placesOf(starts: readonly string[], line: Buffer): number[] {
  const places = starts.flatMap((start) => {
    const found: number[] = [];
    for (let at = line.indexOf(start, 1); at !== -1 && found.length < 20; ) {
      found.push(at);
      at = line.indexOf(start, at + 1);
    }
    return found;
  });
  return places.sort((one, other) => one - other);
}

function recordFrom(line: Buffer): Json | undefined {
  try {
    const value: unknown = JSON.parse(line.toString());
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
