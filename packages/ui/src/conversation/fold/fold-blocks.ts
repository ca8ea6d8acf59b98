import { categoryOf } from "@quillmere/changes/tool-category.ts";
import { isSelfResolvingTool } from "@quillmere/changes/tool-names.ts";
import { fieldsOf } from "../../live/fields.ts";
import type { Draft } from "./draft.ts";
import type { MessageInput } from "./input.ts";
import type { ActivityStep, QuestionItem } from "./item.ts";
import { planOf, questionsOf } from "./plans-and-questions.ts";
import { answeredChanges, calledChanges } from "./step-changes.ts";
import { commandText } from "./step-line.ts";
import { normalizeInput, resultOf, type ToolResultBlock, type ToolUseBlock } from "./tool-call.ts";

const AS_ITEM = -1;

/** The message that carries a block. */
type Carrier = Pick<MessageInput, "id" | "at" | "agent">;

/** A call becomes a plan, a question, or a step of the activity under way. */
export function foldToolUse(draft: Draft, given: ToolUseBlock, carrier: Carrier): void {
  const { at } = carrier;
  if (draft.placeOfStep(given.toolUseId)) return;
  const call = { ...given, input: normalizeInput(given.input) };
  if (foldPlan(draft, call, at)) return;
  if (!foldQuestion(draft, call, at)) draft.addStep(stepOf(draft, given, call, carrier));
  const held = draft.takeHeldResult(call.toolUseId);
  if (held) foldToolResult(draft, held, carrier);
}

function foldPlan(draft: Draft, { toolUseId, name, input }: ToolUseBlock, at: string): boolean {
  const plan = categoryOf(name) === "plan" ? planOf(input) : undefined;
  if (!plan) return false;
  const item = draft.addPlan({ kind: "plan", id: toolUseId, at, ...plan, superseded: false });
  draft.indexStep(toolUseId, { item, step: AS_ITEM });
  draft.takeHeldResult(toolUseId);
  return true;
}

function foldQuestion(draft: Draft, { toolUseId, name, input }: ToolUseBlock, at: string): boolean {
  if (categoryOf(name) !== "question") return false;
  const isPlan = name === "ExitPlanMode";
  const questions = isPlan ? [] : questionsOf(input);
  if (!isPlan && questions.length === 0) return false;
  const { plan } = fieldsOf(input);
  const asked: QuestionItem = draft.question(toolUseId) ?? {
    kind: "question",
    id: toolUseId,
    at,
    mode: isPlan ? "plan" : "ask",
    questions,
    ...(isPlan && typeof plan === "string" && { plan }),
    state: draft.isFinished ? "closed" : "open",
  };
  draft.indexStep(toolUseId, { item: draft.putCard(asked), step: AS_ITEM });
  return true;
}

function stepOf(
  draft: Draft,
  given: ToolUseBlock,
  call: ToolUseBlock,
  { id, at, agent = draft.agent }: Carrier,
): ActivityStep {
  const { toolUseId, name, input, truncated } = call;
  const category = categoryOf(name);
  const command = category === "command" ? commandText(input) : undefined;
  const { root, otherFolders } = draft;
  const permission = draft.permission(toolUseId);
  return {
    id: toolUseId,
    name,
    input,
    category,
    at,
    events: [id],
    status: isSelfResolvingTool(name) ? "ok" : "pending",
    // A fork holds what another agent did before.
    changes: calledChanges(given, call, { agent, root, otherFolders }),
    ...(truncated && { truncated }),
    ...(command && { command }),
    ...(permission && { unanswered: permission.state !== "answered" }),
  };
}

/** An agent that keeps its plan in a file may tell it only with the answer. */
function withPlan(question: QuestionItem, { plan }: ToolResultBlock): QuestionItem {
  return question.mode === "plan" && !question.plan && plan ? { ...question, plan } : question;
}

/**
 * What is answered through a request is known by then: such a call fails when its turn was cut. In a fork it
 * fails without a word.
 */
function withResult(question: QuestionItem, { isError, content }: ToolResultBlock): QuestionItem {
  const answer = content.trim();
  if (isError && (question.askRequestId || !answer)) return { ...question, state: "closed" };
  return { ...question, state: "answered", ...(answer && { answer }) };
}

export function foldToolResult(draft: Draft, block: ToolResultBlock, carrier: Carrier): void {
  const place = draft.placeOfStep(block.toolUseId);
  if (!place) {
    draft.holdResult(block);
    return;
  }
  const asked = place.step === AS_ITEM ? draft.question(block.toolUseId) : undefined;
  const question = asked && withPlan(asked, block);
  if (question && question !== asked) draft.putCard(question);
  if (question?.state === "open") draft.putCard(withResult(question, block));
  const step = draft.stepAt(place);
  if (!step || step.output !== undefined) return;
  draft.setStep(place, {
    ...step,
    status: block.isError ? "error" : "ok",
    output: block.content,
    result: resultOf(block),
    events: [...step.events, carrier.id],
    unanswered: false,
    changes: answeredChanges(step.changes, block),
  });
}
