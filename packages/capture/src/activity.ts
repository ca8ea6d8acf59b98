import { toolActivity } from "@quillmere/changes/tool-activity.ts";
import { categoryOf } from "@quillmere/changes/tool-category.ts";
import type { ActivityTool, AgentActivityStatus } from "@quillmere/schema/activity.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import type { Fact, MessageFact } from "./harness/fact.ts";

const LABEL_MAX = 160;

type Call = Extract<SessionContentBlock, { kind: "tool_use" }>;
/** What a session's agent does after these facts; nothing when they don't say. */
export function activityAfter(
  facts: readonly Fact[],
  harness: string,
  folder: string,
): AgentActivityStatus | undefined {
  return facts.reduce<AgentActivityStatus | undefined>((before, fact) => {
    const after = activityOf(fact, harness, folder);
    return after ? { ...after, source: "hook", harness } : before;
  }, undefined);
}

function activityOf(
  fact: Fact,
  harness: string,
  folder: string,
): Pick<AgentActivityStatus, "state" | "since" | "tool"> | undefined {
  if (fact.kind === "turn") {
    return { state: fact.edge === "start" ? "thinking" : "waiting", since: fact.at };
  }
  if (fact.kind !== "message") return undefined;
  const since = fact.at;
  const call = openCall(fact);
  if (call) {
    const tool = toolOf(call, folder);
    return { state: tool.category === "question" ? "waiting" : "tool", since, tool };
  }
  // Gemini CLI does not say when a turn ends, and writes calls only once they are done.
  const isLast = harness === "gemini" && fact.role === "assistant" && fact.text !== "";
  return { state: isLast ? "waiting" : "thinking", since };
}

function openCall({ blocks }: MessageFact): Call | undefined {
  const answered = new Set(
    blocks.flatMap((block) => (block.kind === "tool_result" ? [block.toolUseId] : [])),
  );
  return blocks
    .filter((block) => block.kind === "tool_use")
    .findLast(({ name, toolUseId }) => name !== "apply_patch" && !answered.has(toolUseId));
}

function toolOf({ name, input, toolUseId }: Call, folder: string): ActivityTool {
  const label = redacted(toolActivity(name, input, folder));
  return {
    name: name.slice(0, 100),
    category: categoryOf(name),
    label: label.replace(/\s+/g, " ").slice(0, LABEL_MAX),
    toolUseId: toolUseId.slice(0, 200),
  };
}
