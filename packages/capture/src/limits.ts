import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { FILE_EDIT_INPUT_MAX_BYTES, TOOL_INPUT_MAX } from "@quillmere/schema/file-changes.ts";
import { plural } from "@quillmere/schema/words.ts";
import { isRecord } from "./harness/json.ts";

const TEXT_MAX = 1024 * 1024;
const THINKING_MAX = 16 * 1024;
const RESULT_MAX = 64 * 1024;
const RESULT_HEAD = 48 * 1024;
const RESULT_TAIL = 16 * 1024;

/** A change derived from a cut input is worth little: edits are kept whole. */
const EDITS = new Set([
  "Edit",
  "MultiEdit",
  "Write",
  "NotebookEdit",
  "apply_patch",
  "edit",
  "write",
  "patch",
]);

/**
 * Calls that the window draws as cards: to-dos, questions and plans. None could be drawn from an input that was
 * cut.
 */
const CARDS = new Set([
  "TodoWrite",
  "update_plan",
  "todowrite",
  "AskUserQuestion",
  "ExitPlanMode",
  "question",
]);

export function limitedText(text: string): string {
  return text.slice(0, TEXT_MAX);
}

export function limitedBlock(block: SessionContentBlock): SessionContentBlock {
  switch (block.kind) {
    case "tool_use":
      return { ...block, ...limitedInput(block.name, block.input) };
    case "tool_result":
      return { ...block, ...limitedResult(block.content) };
    case "thinking":
      return block.text.length > THINKING_MAX
        ? { ...block, text: block.text.slice(0, THINKING_MAX), truncated: true }
        : block;
  }
}

function limitedInput(name: string, input: unknown): { input: unknown; truncated?: true } {
  const isWhole = EDITS.has(name)
    ? fits(input, FILE_EDIT_INPUT_MAX_BYTES, Buffer.byteLength)
    : CARDS.has(name) || fits(input, TOOL_INPUT_MAX, ({ length }) => length);
  if (isWhole) return { input };
  return { input: shortestFirst(input).slice(0, TOOL_INPUT_MAX), truncated: true };
}

function fits(input: unknown, limit: number, sizeOf: (json: string) => number): boolean {
  // Most inputs are far below the limit: then their texts need no second writing.
  if (roughLength(input) * 6 < limit) return true;
  return sizeOf(JSON.stringify(input) ?? "") <= limit;
}

/** About as many characters as the value's JSON has, without writing it. */
export function roughLength(value: unknown): number {
  if (typeof value === "string") return value.length + 2;
  if (Array.isArray(value))
    return value.reduce<number>((sum, one) => sum + roughLength(one) + 1, 2);
  if (!isRecord(value)) return 4;
  let length = 2;
  for (const name in value) length += name.length + 4 + roughLength(value[name]);
  return length;
}

/** Readers still find whole values in a cut text: the short ones, such as a path, come first. */
function shortestFirst(input: unknown): string {
  if (!isRecord(input)) return JSON.stringify(input) ?? "";
  const fields = Object.entries(input)
    .map(([name, value]) => `${JSON.stringify(name)}:${JSON.stringify(value) ?? "null"}`)
    .sort((one, other) => one.length - other.length);
  return `{${fields.join(",")}}`;
}

function limitedResult(content: string): { content: string; truncated?: true } {
  if (content.length <= RESULT_MAX) return { content };
  const count = 1 + lineBreaks(content.slice(RESULT_HEAD, -RESULT_TAIL));
  const note = `… ${plural(count, "line")} left out …`;
  return {
    content: `${content.slice(0, RESULT_HEAD)}\n${note}\n${content.slice(-RESULT_TAIL)}`,
    truncated: true,
  };
}

function lineBreaks(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at !== -1; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
}
