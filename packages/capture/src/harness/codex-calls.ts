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
  /** JavaScript that calls other tools: they are told in its place. */
  isScript?: boolean;
  /** The only command of such a script, which is told at once. */
  command?: string;
  asks?: Asked[];
}

const COMMANDS = new Set(["shell", "exec_command", "shell_command", "local_shell_call"]);

/** Reads a `response_item` that holds a call; nothing for any other. */
export function callIn(item: Json): Call | undefined {
  const toolUseId = textOf(item.call_id);
  if (!toolUseId) return undefined;
  switch (item.type) {
    case "function_call":
      return translated(toolUseId, nameOf(item), recordOf(parsed(item.arguments)));
    case "tool_search_call":
      return translated(toolUseId, "tool_search", recordOf(parsed(item.arguments)));
    case "custom_tool_call":
      if (item.name === "exec") return { toolUseId, ...script(String(item.input)) };
      return translated(toolUseId, nameOf(item), { input: item.input });
    case "local_shell_call":
      return translated(toolUseId, "shell", recordOf(item.action));
    default:
      return undefined;
  }
}

/** The commands in a script, as far as they stand there as plain texts. */
const SCRIPTED_COMMAND =
  /\bexec_command\(\s*\{[^{}]*?\bcmd["']?\s*:\s*(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)')/g;

/** A command has no record of its own before it ends, which may be long after its script. */
function script(input: string): Omit<Call, "toolUseId"> {
  const commands = [...input.matchAll(SCRIPTED_COMMAND)].map(
    ([, one, other]) => one ?? other ?? "",
  );
  if (commands.length === 0) return { name: "exec", input: { input }, isScript: true };
  const cmd = commands.map((text) => text.replace(/\\(["'\\])/g, "$1")).join("\n");
  const call = { name: "exec_command", input: { cmd } };
  const isAlone = input.match(/\btools\b/g)?.length === 1;
  return isAlone ? { ...call, command: cmd } : { ...call, isScript: true };
}

/** Codex looks at a running command again by typing nothing into it. */
function typedInto({ chars }: Json): string {
  if (chars === "\u0003") return "Stopped a running command";
  const typed = String(chars ?? "")
    .replace(/\p{Cc}+/gu, " ")
    .trim();
  return typed ? `Typed ${typed} into a running command` : "Waited for a running command";
}

/** The tool of a server says apart which server it belongs to. */
function nameOf(item: Json): string {
  const name = textOf(item.name) ?? "tool";
  const server = textOf(item.namespace)?.replace(/_+$/, "");
  return server?.startsWith("mcp__") && !name.startsWith(server) ? `${server}__${name}` : name;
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
  if (name === "write_stdin") {
    return { toolUseId, name: "exec_command", input: { description: typedInto(input), ...input } };
  }
  if (name === "view_image") return { toolUseId, name: "Read", input: { file_path: input.path } };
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
