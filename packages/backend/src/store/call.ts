import type { Caller, Workspace } from "../read-context.ts";
import { type AccessRefusal, Refusal, type RefusalCode } from "../refusal.ts";

/** A procedure call on its way to the thread that answers it. */
export interface Call {
  path: string;
  input: unknown;
  workspace: Workspace;
  caller: Caller;
  now: number;
  /** The same for every repeat of one write, and for no other. */
  request?: string;
}

/** An outcome as it crosses threads, where classes are lost. */
export type Outcome<Answer = unknown> =
  | { kind: "answer"; answer: Answer }
  | { kind: "refusal"; code: RefusalCode; sentence: string; access?: AccessRefusal }
  | { kind: "fault"; error: unknown };

export function outcomeOf<Answer>(work: () => Answer): Outcome<Answer> {
  try {
    return { kind: "answer", answer: work() };
  } catch (error) {
    if (!(error instanceof Refusal)) return { kind: "fault", error };
    return { kind: "refusal", code: error.code, sentence: error.message, access: error.access };
  }
}

export function answerOf<Answer>(outcome: Outcome<Answer>): Answer {
  switch (outcome.kind) {
    case "answer":
      return outcome.answer;
    case "refusal":
      throw new Refusal(outcome.code, outcome.sentence, outcome.access);
    case "fault":
      throw outcome.error;
  }
}
