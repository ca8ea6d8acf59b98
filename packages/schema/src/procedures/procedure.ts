import { z } from "zod";

/** One procedure: the server checks `Input`; `Answer` is what a caller gets back. */
export interface Procedure<Kind extends "query" | "mutation", Input extends z.ZodType, Answer> {
  kind: Kind;
  input: Input;
  /** Never set: it only carries the type of the answer. */
  answer?: Answer;
  neverBatched?: true;
  harmlessTwice?: true;
  canWait?: true;
}

type Query = Procedure<"query", z.ZodType, unknown>;
type Mutation = Procedure<"mutation", z.ZodType, unknown>;

/** `query(input).answers<Answer>()` describes a procedure that changes nothing. */
export function query<Input extends z.ZodType>(input: Input) {
  return { answers: <Answer>(): Procedure<"query", Input, Answer> => ({ kind: "query", input }) };
}

/** `mutation(input).answers<Answer>()` describes a procedure that writes. */
export function mutation<Input extends z.ZodType>(input: Input) {
  return {
    answers: <Answer>(): Procedure<"mutation", Input, Answer> => ({ kind: "mutation", input }),
  };
}

/** A read that may take seconds travels alone: a batch is answered with its slowest call. */
export function neverBatched<Slow extends Query>(procedure: Slow) {
  return { ...procedure, neverBatched: true as const };
}

/** A write that may run again when its answer was lost: no answer is kept for repeats. */
export function harmlessTwice<Write extends Mutation>(procedure: Write) {
  return { ...procedure, harmlessTwice: true as const };
}

/** A write of machines, in bulk: what people wait for is done first. */
export function canWait<Write extends Mutation>(procedure: Write) {
  return { ...procedure, canWait: true as const };
}

/** What a caller may leave out altogether. */
export const NoInput = z.object({}).optional();

export const SessionInput = z.object({ sessionId: z.guid() });

/** A text that a person typed: trimmed, never empty, and refused in words that the person reads. */
export function typedText(limit: number, name: string) {
  // Written only when it is needed: the first number in words costs every program's start 7 ms.
  const tooLong = () =>
    `${name} is longer than ${limit.toLocaleString("en")} characters. Shorten it.`;
  return z
    .string()
    .trim()
    .min(1, `${name} is empty. Write something first.`)
    .max(limit, { error: tooLong });
}
