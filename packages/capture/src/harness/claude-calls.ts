import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { askedIn } from "./answers.ts";
import type { OpenCall } from "./claude-results.ts";
import { type Task, tasksAfter, todosOf } from "./claude-tasks.ts";
import type { SpawnFact } from "./fact.ts";
import { type Json, recordOf, recordsOf, textOf } from "./json.ts";
import { type Recent, remembering } from "./recent.ts";

/** Calls about a command that runs in the background. */
const LATER_LOOKS = new Map([
  ["BashOutput", "Waited for a running command"],
  ["KillBash", "Stopped a running command"],
  ["KillShell", "Stopped a running command"],
]);

/** What later records need to know of calls. */
export interface CallMemory {
  open: Recent<OpenCall>;
  /** The plan of a session that keeps it in a file, as last written there. */
  plan?: string;
  tasks: readonly Task[];
}

interface Calls extends CallMemory {
  blocks: SessionContentBlock[];
  spawns: Omit<SpawnFact, "kind" | "session" | "at">[];
}

/** The calls among the blocks of an answer. */
export function readCalls(content: unknown, { open, plan, tasks }: CallMemory): Calls {
  return recordsOf(content)
    .filter((block) => block.type === "tool_use")
    .reduce(withCall, { open, plan, tasks, blocks: [], spawns: [] });
}

function withCall(before: Calls, call: Json): Calls {
  const toolUseId = textOf(call.id);
  const name = textOf(call.name);
  if (!toolUseId || !name) return before;
  const given = recordOf(call.input);
  const lacksPlan = name === "ExitPlanMode" && !textOf(given.plan) && before.plan;
  const input = lacksPlan ? { ...given, plan: before.plan } : given;
  const startsAgent = name === "Task" || name === "Agent";
  const tasks = tasksAfter(before.tasks, name, input);
  const told = tasks ? { name: "TodoWrite", input: todosOf(tasks) } : inPlainWords(name, input);
  return {
    tasks: tasks ?? before.tasks,
    open: opened(before.open, toolUseId, name, input),
    plan: planAfter(before.plan, name, given),
    blocks: [...before.blocks, { kind: "tool_use", toolUseId, ...told }],
    spawns: startsAgent ? [...before.spawns, spawn(toolUseId, input)] : before.spawns,
  };
}

/** A call under the name of what it does for the person, where Claude Code has another. */
function inPlainWords(name: string, input: Json): { name: string; input: Json } {
  const description = LATER_LOOKS.get(name);
  if (description) return { name: "Bash", input: { description, ...input } };
  // The person reads the plan once it asks for their approval. It is no file of their repository.
  const isPlan = (name === "Write" || name === "Edit") && isPlanFile(input);
  return { name: isPlan ? "TodoWrite" : name, input };
}

function opened(
  open: CallMemory["open"],
  toolUseId: string,
  name: string,
  input: Json,
): CallMemory["open"] {
  if (name === "ExitPlanMode") {
    return remembering(open, toolUseId, textOf(input.plan) ? "plan" : "untold plan");
  }
  const asks = name === "AskUserQuestion" ? askedIn(input) : [];
  return asks.length > 0 ? remembering(open, toolUseId, { asks }) : open;
}

/** Newer versions write the plan to a file of theirs, and the call that asks for it stays empty. */
function planAfter(plan: string | undefined, name: string, input: Json): string | undefined {
  if (!isPlanFile(input)) return plan;
  if (name === "Write") return textOf(input.content);
  const old = textOf(input.old_string);
  return name === "Edit" && old ? plan?.replace(old, () => String(input.new_string)) : plan;
}

function isPlanFile({ file_path }: Json): boolean {
  return /[\\/]\.claude[\\/]plans[\\/][^\\/]+\.md$/.test(textOf(file_path) ?? "");
}

function spawn(toolUseId: string, input: Json): Calls["spawns"][number] {
  return {
    toolUseId,
    agentType: textOf(input.subagent_type) ?? "general-purpose",
    description: textOf(input.description),
    prompt: textOf(input.prompt),
  };
}
