import { readableText } from "@quillmere/computer/files/regular-file.ts";
import type { Agent } from "./agent.ts";
import { fileAt } from "./find.ts";
import { NAMED } from "./harness/codex.ts";
import { parsed, recordOf, textOf } from "./harness/json.ts";
import type { Source, SourcePiece } from "./source.ts";

/** `rollout-2026-07-01T10-15-00-0197c4d2-….jsonl` */
const THREAD = /([0-9a-f-]{36})\.jsonl(?:\.zst)?$/;

/** Codex keeps the names of its sessions in a file of their own: each session ends with its name. */
export function withNames(agent: Agent, file: string): Agent {
  const namesNow = namesIn(file);
  const named = (sources: Source[]) => {
    const names = namesNow();
    return sources.map((source) => {
      const name = names.get(THREAD.exec(source.path)?.[1] ?? "");
      return name ? withName(source, name) : source;
    });
  };
  return {
    ...agent,
    async find() {
      const found = await agent.find();
      return { ...found, sources: named(found.sources) };
    },
    at: async (path) => named(await agent.at(path)),
  };
}

/**
 * Reads the names anew whenever some were added. The last one of a session counts:
 * `{"id":"0197c4d2-…","thread_name":"The wrong week","updated_at":"2026-07-01T10:15:00Z"}`
 */
function namesIn(path: string): () => ReadonlyMap<string, string> {
  let read = { changedAt: 0, names: new Map<string, string>() };
  return () => {
    const changedAt = fileAt(path)?.changedAt ?? 0;
    if (changedAt === read.changedAt) return read.names;
    const lines = (readableText(path) ?? "").split("\n");
    const names = lines.map(parsed).map(recordOf);
    read = {
      changedAt,
      names: new Map(names.map(({ id, thread_name }) => [String(id), textOf(thread_name) ?? ""])),
    };
    return read.names;
  };
}

function withName(source: Source, name: string): Source {
  return {
    ...source,
    stamp: `${source.stamp} ${name}`,
    async open(saved) {
      const opened = await source.open(saved);
      const before = opened.isFresh ? undefined : saved?.position;
      return { ...opened, pieces: endingWith(name, opened.pieces, before) };
    },
  };
}

async function* endingWith(
  name: string,
  pieces: AsyncIterable<SourcePiece>,
  before: string | undefined,
): AsyncGenerator<SourcePiece> {
  let position = before === undefined ? undefined : () => before;
  for await (const piece of pieces) {
    position = piece.position;
    yield piece;
  }
  if (position) yield { records: [{ record: { type: NAMED, name }, offset: 0 }], position };
}
