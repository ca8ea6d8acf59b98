import { type Asked, askedIn } from "./answers.ts";
import { appliesPatch } from "./codex-output.ts";
import { firstLine } from "./first-line.ts";
import { type Json, parsed, recordOf, textOf } from "./json.ts";

/** A call in the words that the window reads. */
export interface Call {
  toolUseId: string;
  name: string;
  input: Json;
  /** Waits for its outcome before it is told. */
  isPatch?: boolean;
  asks?: Asked[];
}

const COMMANDS = new Set(["shell", "exec_command", "shell_command", "local_shell_call"]);

/** Reads a `response_item` that holds a call; nothing for any other. */
export function callIn(item: Json): Call | undefined {
  const toolUseId = textOf(item.call_id);
  if (!toolUseId) return undefined;
  switch (item.type) {
    case "function_call":
      return translated(toolUseId, textOf(item.name) ?? "tool", recordOf(parsed(item.arguments)));
    case "custom_tool_call":
      return translated(toolUseId, textOf(item.name) ?? "tool", { input: item.input });
    case "local_shell_call":
      return translated(toolUseId, "shell", recordOf(item.action));
    default:
      return undefined;
  }
}

function translated(toolUseId: string, name: string, input: Json): Call {
  if (name === "apply_patch" || (COMMANDS.has(name) && appliesPatch(input))) {
    return { toolUseId, name: "apply_patch", input, isPatch: true };
  }
  if (COMMANDS.has(name)) {
    const asksForRights = input.sandbox_permissions === "require_escalated";
    const reason = asksForRights ? textOf(input.justification) : undefined;
    return {
      toolUseId,
      name: name === "exec_command" ? name : "shell",
      input: reason ? { ...input, description: reason } : input,
    };
  }
  if (name === "request_user_input") {
    return { toolUseId, name: "AskUserQuestion", input, asks: askedIn(input) };
  }
  if (name === "spawn_agent") {
    const task = textOf(input.message) ?? textOf(input.prompt) ?? textOf(input.task) ?? "";
    const description = textOf(input.description) ?? firstLine(task);
    return { toolUseId, name: "Task", input: { description, ...input } };
  }
  return { toolUseId, name, input };
}
