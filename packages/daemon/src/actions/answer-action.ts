import type { DaemonAnswer } from "@quillmere/api-client/ask-daemon.ts";
import { z } from "zod";
import { ActionError, type ActionRequest, type Actions } from "./action.ts";

/** By family: the second word of an action's path. */
export type ActionFamilies = Readonly<Record<string, Actions>>;

export interface ActionAnswer {
  status: number;
  answer: DaemonAnswer<unknown>;
}

/** Does an action. Whatever goes wrong becomes a code and a sentence for the person. */
export async function answerAction(
  families: ActionFamilies,
  [family, name]: readonly [string, string],
  request: ActionRequest,
  onFault: (error: unknown, where: string) => void,
): Promise<ActionAnswer> {
  try {
    const actions = Object.hasOwn(families, family) ? families[family] : undefined;
    const action = actions && Object.hasOwn(actions, name) ? actions[name] : undefined;
    if (!action) throw new ActionError("unknown", "This Quillmere daemon does not know that.", 404);
    return { status: 200, answer: { result: (await action(request)) ?? null } };
  } catch (error) {
    return failureAnswer(error, (fault) => onFault(fault, `${family} ${name}`));
  }
}

export function failureAnswer(error: unknown, onFault: (error: unknown) => void): ActionAnswer {
  if (error instanceof ActionError) return refusal(error.status, error.code, error.message);
  if (error instanceof z.ZodError || error instanceof URIError) {
    return refusal(400, "bad_request", "That request could not be read.");
  }
  onFault(error);
  return refusal(500, "internal", "Quillmere could not do that. Try again in a moment.");
}

function refusal(status: number, code: string, message: string): ActionAnswer {
  return { status, answer: { error: { code, message } } };
}
