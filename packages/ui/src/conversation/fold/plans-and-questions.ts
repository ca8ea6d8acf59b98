import { isFields, textOf } from "../../live/fields.ts";
import { normalizeInput } from "./tool-call.ts";

export interface PlanStep {
  text: string;
  status: "completed" | "in_progress" | "pending";
}

export interface Plan {
  steps: PlanStep[];
  explanation?: string;
}

export interface Question {
  question: string;
  /** The tool's short word for it. */
  header?: string;
  options: { label: string; description?: string }[];
  multiSelect?: boolean;
}

/** The plan that a plan tool's input carries; nothing when it has no list. */
export function planOf(input: unknown): Plan | undefined {
  const fields = normalizeInput(input);
  if (!isFields(fields)) return undefined;
  const list = [fields.todos, fields.plan].find(Array.isArray);
  if (!list) return undefined;
  const explanation = textOf(fields.explanation);
  return { steps: list.flatMap(planStep), ...(explanation && { explanation }) };
}

function planStep(entry: unknown): PlanStep[] {
  if (!isFields(entry)) return [];
  const text = textOf(entry.content) ?? textOf(entry.step) ?? textOf(entry.text);
  return text ? [{ text, status: planStatus(entry.status) }] : [];
}

function planStatus(status: unknown): PlanStep["status"] {
  if (status === "completed" || status === "done") return "completed";
  return status === "in_progress" || status === "active" ? "in_progress" : "pending";
}

/** The questions that a question tool's input carries. */
export function questionsOf(input: unknown): Question[] {
  const fields = normalizeInput(input);
  return isFields(fields) && Array.isArray(fields.questions)
    ? fields.questions.flatMap(questionOf)
    : [];
}

function questionOf(entry: unknown): Question[] {
  const question = isFields(entry) ? textOf(entry.question) : undefined;
  if (!isFields(entry) || !question) return [];
  const { header, options, multiSelect, multiple } = entry;
  return [
    {
      question,
      ...(isFilled(header) && { header }),
      options: Array.isArray(options) ? options.flatMap(optionOf) : [],
      ...((multiSelect === true || multiple === true) && { multiSelect: true }),
    },
  ];
}

function optionOf(entry: unknown): Question["options"] {
  if (isFilled(entry)) return [{ label: entry }];
  if (!isFields(entry) || !isFilled(entry.label)) return [];
  const { label, description } = entry;
  return [{ label, ...(isFilled(description) && { description }) }];
}

/** What an answer says to the agent: "Format: JSON, CSV". */
export function answerText(
  { question, header }: Pick<Question, "question" | "header">,
  picks: readonly string[],
): string {
  return `${header || question}: ${picks.join(", ")}`;
}

/** The options that an answer names for one of its questions; none where it has own words. */
export function picksIn(answer: string, question: Question): string[] {
  const [, after = ""] = `\n${answer}`.split(`\n${answerText(question, [])}`);
  const [given = ""] = after.split("\n");
  // "Yes, always" may stand beside "Yes".
  const labels = question.options
    .map(({ label }) => label)
    .toSorted((one, other) => other.length - one.length);
  const picks: string[] = [];
  let left = `${given}, `;
  while (left !== "") {
    const pick = labels.find((label) => left.startsWith(`${label}, `));
    if (!pick) return [];
    picks.push(pick);
    left = left.slice(pick.length + 2);
  }
  return picks;
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
