import { sentenceOf } from "@quillmere/schema/words.ts";

/** What a write may answer with, if not with nothing. */
interface FetchAnswer {
  ok: unknown;
  status?: number;
  json?: () => Promise<unknown>;
}

const isFetchAnswer = (answer: unknown): answer is FetchAnswer =>
  typeof answer === "object" && answer !== null && "ok" in answer;

/** Why a write was refused that answered as `fetch` does; undefined where it was taken. */
export async function refusalOf(answer: unknown): Promise<string | undefined> {
  if (!isFetchAnswer(answer) || answer.ok !== false) return undefined;
  const { error }: { error?: unknown } = Object(await answer.json?.().catch(() => undefined));
  if (typeof error === "string" && error) return error;
  return `the server refused this change (${answer.status ?? "no status"})`;
}

/** Why a write failed that rejected. */
export const failureOf = (failure: unknown): string =>
  (failure instanceof Error && sentenceOf(failure)) || "the change did not reach the server";
