import { fieldsOf } from "../../live/fields.ts";
import type { PermissionItem, QuestionItem } from "./item.ts";
import { questionsOf } from "./plans-and-questions.ts";
import type { ToolCall } from "./tool-call.ts";

const ASKING_TOOLS = ["AskUserQuestion", "ExitPlanMode"];

/** The card of a call that asks, for a thread of single events. `live` is unset when nobody can tell. */
export function questionFromCall(call: ToolCall, live?: boolean): QuestionItem | undefined {
  const { toolUseId: id, name, input, result } = call;
  const isPlan = name === "ExitPlanMode";
  const questions = isPlan ? [] : questionsOf(input);
  if (!isPlan && questions.length === 0) return undefined;
  const plan = fieldsOf(input).plan || result?.plan;
  const answer = result?.content.trim();
  return {
    kind: "question",
    id,
    at: "",
    mode: isPlan ? "plan" : "ask",
    questions,
    ...(isPlan && typeof plan === "string" && plan && { plan }),
    state: result ? "answered" : live === false ? "closed" : "open",
    ...(answer && { answer }),
  };
}

/** The card with what is known of the request that carried the question. */
export function withRequest(item: QuestionItem, request: PermissionItem | undefined): QuestionItem {
  if (!request || !ASKING_TOOLS.includes(request.tool)) return item;
  const asked = { ...item, askRequestId: request.requestId };
  if (item.state !== "open" || request.state === "open") return asked;
  return { ...asked, state: request.state === "answered" ? "answered" : "closed" };
}
