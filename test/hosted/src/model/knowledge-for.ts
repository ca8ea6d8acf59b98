import type { ScriptedAnswer } from "./scripted-model.ts";

interface Source {
  source: number;
  text: string;
  session: string | null;
  repository: string | null;
}

/** What a diligent model would write of a workspace: one doc for each repository. */
export function knowledgeFor(request: unknown): ScriptedAnswer | undefined {
  const { messages, input } = Object(request);
  const sources = sourcesIn(String(Object((messages ?? input)?.[0]).content));
  if (sources.length === 0) return undefined;
  const isPlan = JSON.stringify(request).includes('"subjects"');
  const answer = isPlan ? { subjects: subjectsOf(sources) } : { lines: linesOf(sources) };
  return { text: [JSON.stringify(answer)] };
}

function subjectsOf(sources: readonly Source[]) {
  const repositories = Map.groupBy(sources, ({ repository }) => repository ?? "The workspace");
  return [...repositories].map(([name, about]) => ({
    key: name,
    title: `How ${name.split("/").at(-1)} works`,
    scope: `What sessions found out about ${name}.`,
    sources: about.map(({ source }) => source),
  }));
}

function linesOf(sources: readonly Source[]) {
  const sessions = Map.groupBy(sources, ({ session }) => session ?? "Remembered");
  return [...sessions].flatMap(([title, said]) => [
    { kind: "heading", text: title, sources: [] },
    ...said.map(({ text, source }) => ({ kind: "text", text, sources: [source] })),
  ]);
}

function sourcesIn(content: string): Source[] {
  try {
    const lines = content.split("\n").map((line) => JSON.parse(line));
    return lines.filter(({ source }) => source);
  } catch {
    return [];
  }
}
