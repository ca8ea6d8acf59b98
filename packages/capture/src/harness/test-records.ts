import { foldWith } from "../source.ts";
import type { Fact, MessageFact, Reader, SessionFile } from "./fact.ts";
import type { Json } from "./json.ts";

/** For tests: the facts of some records, read as if they were a file. */
export function factsOf<State>(
  reader: Reader<State>,
  records: readonly Json[],
  file: Partial<SessionFile> = {},
): Fact[] {
  const fold = foldWith(
    reader,
    { path: "/session.jsonl", beside: {}, roots: [], ...file },
    undefined,
  );
  return records.flatMap((record, index) => fold.take(record, index * 100) ?? []);
}

/** The messages in short: who says what, with the names of calls and the texts of results. */
export function said(facts: readonly Fact[]): unknown[] {
  return facts.filter((fact) => fact.kind === "message").map(shortly);
}

function shortly({ role, text, blocks }: MessageFact): unknown {
  const words = blocks.map((block) => {
    if (block.kind === "thinking") return `(${block.text})`;
    if (block.kind === "tool_use") return `${block.name} ${JSON.stringify(block.input)}`;
    return `${block.isError ? "failed" : "ok"}: ${block.content}`;
  });
  return blocks.length === 0 ? `${role}: ${text}` : [text, ...words].filter(Boolean);
}
