import { ProcedureCallError, signInFailure } from "@quillmere/api-client/client-errors.ts";
import { messageOf } from "@quillmere/schema/words.ts";

/** How the system words a failed call: "EACCES: permission denied, open '/home/sam/notes'". */
const SYSTEM_FAILURE = /^E[A-Z]+: (.+?), \w+(?: '(.+?)')?/;

/** What a person reads when a command fails. */
export function failureSentence(error: unknown): string {
  const message = messageOf(error);
  const [, reason, path] = SYSTEM_FAILURE.exec(message) ?? [];
  if (reason) {
    return path ? `${path} could not be used: ${reason}.` : `This could not be written: ${reason}.`;
  }
  return isSilence(error) ? "Quillmere Local did not answer. Try again in a moment." : message;
}

/** Of the daemon, that is: where the hosted service is asked, its silence is told. */
function isSilence(error: unknown): boolean {
  if (error instanceof ProcedureCallError) return signInFailure(error) === "network";
  return error instanceof Error && error.name === "TimeoutError";
}
