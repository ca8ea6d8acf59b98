import { harnessKey } from "@quillmere/schema/agent-stamp.ts";

/** Tools of the Claude family that touch files. */
export const EDIT_TOOLS: ReadonlySet<string> = new Set([
  "Edit",
  "MultiEdit",
  "Write",
  "NotebookEdit",
]);

/** Shell tools whose commands are read for files they write. */
export const SHELL_TOOL_NAMES: ReadonlySet<string> = new Set(["Bash"]);

const COMMAND_TOOLS: ReadonlySet<string> = new Set(["Bash", "shell", "exec_command"]);

/** Calls that get no result of their own: that they were made says that they worked. */
const SELF_RESOLVING_TOOL_NAMES: ReadonlySet<string> = new Set(["apply_patch"]);

/** Harnesses whose sessions hold no tool calls. None today. */
const NO_EDIT_HARNESSES: ReadonlySet<string> = new Set();

export function isCommandTool(name: string): boolean {
  return COMMAND_TOOLS.has(name);
}

export function isSelfResolvingTool(name: string): boolean {
  return SELF_RESOLVING_TOOL_NAMES.has(name);
}

/** Whether sessions of this agent say what they edited. An unknown agent is taken to. */
export function harnessReportsEdits(agent: string | null | undefined): boolean {
  return !NO_EDIT_HARNESSES.has(harnessKey(agent));
}
