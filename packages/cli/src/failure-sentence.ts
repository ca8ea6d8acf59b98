import { ProcedureCallError, signInFailure } from "@quillmere/api-client/client-errors.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";

/** What a person reads when a command fails. */
export function failureSentence(error: unknown): string {
  return isSilence(error)
    ? "Quillmere Local did not answer. Try again in a moment."
    : sentenceOf(error);
}

/** Of the daemon, that is: where the hosted service is asked, its silence is told. */
function isSilence(error: unknown): boolean {
  if (error instanceof ProcedureCallError) return signInFailure(error) === "network";
  return error instanceof Error && error.name === "TimeoutError";
}
