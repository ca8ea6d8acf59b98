import { sentenceOf } from "@quillmere/schema/words.ts";

/** What a person reads when a command fails. */
export function failureSentence(error: unknown): string {
  // Only the daemon's silence comes here as it is: clients tell theirs in their own words.
  return error instanceof Error && error.name === "TimeoutError"
    ? "Quillmere Local did not answer. Try again in a moment."
    : sentenceOf(error);
}
