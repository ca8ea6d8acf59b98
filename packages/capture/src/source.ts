import { readableText, readRegular } from "@quillmere/computer/files/regular-file.ts";
import { redactedDeep } from "@quillmere/schema/redact.ts";
import type { FoundFile } from "./find.ts";
import type { Fact, Harness, Reader, SessionFile } from "./harness/fact.ts";
import { isRecord, type Json, parsed } from "./harness/json.ts";
import { type FoundRecord, goesOn, type Position, positionAt, readPieces } from "./tail.ts";

/** Something that an agent writes a session to: a file, or rows of a database. */
export interface Source {
  harness: string;
  key: string;
  /** What changes when there is something new. */
  path: string;
  changedAt: number;
  /** Differs whenever there may be something new. */
  stamp: string;
  /** The file that the same session was in before: read first, since it has the session's start and title. */
  earlier?: Source;
  open(saved: Saved | undefined): Promise<Opened>;
}

/** How far a source was read, as its own texts. */
interface Saved {
  position: string;
  reader: string;
}

export interface Opened {
  /** Nothing that was saved counts any more: it is read from the start. */
  isFresh: boolean;
  fold: Fold;
  pieces: AsyncIterable<SourcePiece>;
}

export interface SourcePiece {
  records: Iterable<FoundRecord>;
  position(): string;
}

/** A reader with its state inside, so that all agents look alike from outside. */
export interface Fold {
  /** Nothing for a record that cannot be read: it is skipped like a broken line. */
  take(record: Json, offset: number): Fact[] | undefined;
  saved(): string;
}

export function foldWith<State>(
  reader: Reader<State>,
  file: SessionFile,
  saved: string | undefined,
  changedAt = 0,
): Fold {
  // What an older version saved may lack what this one keeps.
  let state: State = { ...reader.start(file), ...JSON.parse(saved ?? "{}") };
  return {
    take(record, offset) {
      try {
        const reading = reader.read(state, record, offset, changedAt);
        state = reading.state;
        return reading.facts;
      } catch {
        // Agents write what they like, and the rest of the session counts more than one record.
        return undefined;
      }
    },
    saved: () => JSON.stringify(redactedDeep(state)),
  };
}

export function fileSource<State>(
  harness: Harness<State>,
  { path, size, changedAt }: FoundFile,
  roots: readonly string[],
): Source {
  return {
    harness: harness.id,
    key: path,
    path,
    changedAt,
    stamp: `${size} ${changedAt}`,
    async open(saved) {
      const position: Position | undefined = saved && JSON.parse(saved.position);
      const isWhole = path.endsWith(".json");
      const isFresh = !position || !(isWhole || goesOn(path, position));
      const file = { path, roots, beside: isFresh ? textsOf(harness.beside(path)) : {} };
      return {
        isFresh,
        fold: foldWith(harness, file, isFresh ? undefined : saved?.reader, changedAt),
        pieces: isWhole
          ? wholeFile(path)
          : filePieces(path, isFresh ? 0 : position.offset, harness.recordStarts),
      };
    },
  };
}

async function* filePieces(
  path: string,
  offset: number,
  starts: readonly string[],
): AsyncGenerator<SourcePiece> {
  for await (const { records, end, last } of readPieces(path, offset, starts)) {
    yield { records, position: () => JSON.stringify(positionAt(path, end, last)) };
  }
}

/** A session in one object, written anew with every message: its reader knows what it has told. */
async function* wholeFile(path: string): AsyncGenerator<SourcePiece> {
  const record = parsed(readRegular(path));
  if (!isRecord(record)) return;
  const position = () => JSON.stringify(positionAt(path, 0));
  yield { records: [{ record, offset: 0 }], position };
}

function textsOf(paths: string[]): Record<string, string> {
  const texts: Record<string, string> = {};
  for (const path of paths) {
    const text = readableText(path);
    if (text !== undefined) texts[path] = text;
  }
  return texts;
}
