import { ActionError } from "../actions/action.ts";

export const UNREACHABLE = "Quillmere could not be reached. Check the connection and try again.";

/** How a sentence calls a teammate. */
export function nameIn({ name }: { name: string | null }): string {
  return name ?? "your teammate";
}

export function atStart(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}

export function answersTooLate(name: string): ActionError {
  return new ActionError("timeout", `${atStart(name)}'s computer did not answer in time.`);
}
