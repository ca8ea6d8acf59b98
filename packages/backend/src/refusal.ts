import type { ZodError } from "zod";

/** The reasons for which a procedure refuses, each with its own HTTP status. */
export type RefusalCode =
  | "BAD_REQUEST"
  | "UNAUTHORIZED"
  | "FORBIDDEN"
  | "NOT_FOUND"
  | "CONFLICT"
  | "PRECONDITION_FAILED"
  | "TOO_MANY_REQUESTS"
  /** Counts as a fault of ours for programs, which then try again later. */
  | "DISK_FULL";

/** Why a person may not enter a workspace. */
export type AccessRefusal = "not_invited" | "access_ended" | "not_member";

/** Stops a procedure with a sentence or two that the person reads word for word. */
export class Refusal extends Error {
  readonly code: RefusalCode;
  readonly access?: AccessRefusal;

  constructor(code: RefusalCode, sentence: string, access?: AccessRefusal) {
    super(sentence);
    this.name = "Refusal";
    this.code = code;
    this.access = access;
  }
}

/** The rule that an input breaks, when the record has it as a sentence for the person. */
export function brokenRule({ issues }: ZodError): string | undefined {
  const rule = issues[0]?.message ?? "";
  return /^[A-Z].*\.$/s.test(rule) ? rule : undefined;
}

/** One sentence for what is not there and for what the reader may not see. */
export function notFound(): Refusal {
  return new Refusal("NOT_FOUND", "You do not have access to this, or it does not exist.");
}

/** Members of a hosted workspace speak there for themselves. */
export function localOnly(): Refusal {
  return new Refusal("FORBIDDEN", "A hosted workspace reads what teammates share by itself.");
}

export function hostedOnly(): Refusal {
  return new Refusal(
    "PRECONDITION_FAILED",
    "This works in a hosted workspace. Quillmere Local has no cloud side.",
  );
}
