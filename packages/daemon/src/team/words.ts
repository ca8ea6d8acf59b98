import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import { ActionError } from "../actions/action.ts";

export const UNREACHABLE = "Quillmere could not be reached. Check the connection and try again.";

/** How a sentence calls a teammate. */
export function nameIn({ name }: { name: string | null }): string {
  return name ?? "your teammate";
}

export function atStart(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}

/** The service did not do what it was asked. */
export function serviceRefusal(cause: Error): ActionError {
  const message = signInFailure(cause) === "network" ? UNREACHABLE : cause.message;
  return new ActionError("refused", message, 400, { cause });
}

export function answersTooLate(name: string): ActionError {
  return new ActionError("timeout", `${atStart(name)}'s computer did not answer in time.`);
}
