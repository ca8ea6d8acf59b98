import { z } from "zod";

export type PlanAnswer =
  | { type: "text"; text: string }
  /** The agent works, but its model refused or was cut off. */
  | { type: "unfinished" }
  | { type: "failed" };

const ClaudeResult = z.object({
  is_error: z.boolean(),
  structured_output: z.unknown().optional(),
  stop_reason: z.string().nullish(),
});

/** What Claude Code prints at its end. */
export function claudeAnswer(printed: string): PlanAnswer {
  const result = ClaudeResult.safeParse(parsed(printed)).data;
  if (!result) return { type: "failed" };
  const { is_error, structured_output, stop_reason } = result;
  if (is_error) return { type: stop_reason === "refusal" ? "unfinished" : "failed" };
  return structured_output
    ? { type: "text", text: JSON.stringify(structured_output) }
    : { type: "unfinished" };
}

const CodexMessage = z.object({
  item: z.object({ type: z.literal("agent_message"), text: z.string() }),
});
const CodexEnd = z.discriminatedUnion("type", [
  z.object({ type: z.literal("turn.completed") }),
  z.object({ type: z.literal("turn.failed"), error: z.object({ message: z.string() }) }),
]);

/** The lines that Codex prints while it works. It may have said something before it failed. */
export function codexAnswer(printed: string): PlanAnswer {
  const lines = printed.split("\n").map(parsed);
  const end = lines.flatMap((line) => CodexEnd.safeParse(line).data ?? []).at(-1);
  if (!end) return { type: "failed" };
  if (end.type === "turn.failed") {
    return { type: /incomplete response/i.test(end.error.message) ? "unfinished" : "failed" };
  }
  const said = lines.flatMap((line) => CodexMessage.safeParse(line).data ?? []).at(-1);
  return said ? { type: "text", text: said.item.text } : { type: "unfinished" };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
