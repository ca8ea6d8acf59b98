import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { hunksOf } from "../patch.ts";
import { type Asked, answerLines, planAnswer, quotedAnswer } from "./answers.ts";
import { type Json, recordOf, recordsOf, textOf } from "./json.ts";

/** Calls whose answer the window shows in words of ours. */
export type OpenCall = { asks: Asked[] } | "plan";

type ToolResult = Extract<SessionContentBlock, { kind: "tool_result" }>;

/** `details` is what Claude Code notes beside a result: the patch, the answers. May be a text. */
export function toolResult(
  block: Json,
  details: Json,
  open: OpenCall | undefined,
): ToolResult | undefined {
  const toolUseId = textOf(block.tool_use_id);
  if (!toolUseId) return undefined;
  const isError = block.is_error === true;
  const content = resultText(block.content);
  const patch = hunksOf(details.structuredPatch);
  return {
    kind: "tool_result",
    toolUseId,
    isError,
    content: answerOf(open, content, isError, details) ?? content,
    ...(patch && { patch }),
    ...(details.type === "create" && { created: true }),
  };
}

function resultText(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsOf(content)
    .map((part) => (part.type === "image" ? "(image)" : (textOf(part.text) ?? "")))
    .join("\n");
}

function answerOf(open: OpenCall | undefined, content: string, isError: boolean, details: Json) {
  if (open === "plan") return planAnswer(isError, content);
  if (!open || isError) return undefined;
  const answers = recordOf(details.answers);
  return answerLines(open.asks, ({ question }) => {
    const answer = answers[question];
    const picks = Array.isArray(answer) ? answer.join(", ") : answer;
    return textOf(picks) ?? quotedAnswer(content, question);
  });
}
