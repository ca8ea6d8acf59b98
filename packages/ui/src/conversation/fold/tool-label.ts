import { type SessionFolders, sessionPath } from "@quillmere/changes/session-paths.ts";
import { shellCommandText } from "@quillmere/changes/shell-command.ts";
import { isFields } from "../../live/fields.ts";
import type { ToolCall } from "./tool-call.ts";

/** On one line, and not longer than `length` UTF-16 units. */
export function clip(text: string, length = 72): string {
  const line = text.trim().replaceAll(/\s+/g, " ");
  return line.length <= length ? line : `${line.slice(0, length - 1)}…`;
}

/** What a tool call did, in one line. Paths are as seen from the session's folder `root`. */
export function toolLabel({ name, input }: ToolCall, root: SessionFolders): string {
  const file = fileIn(input, root);
  switch (name) {
    case "Edit":
    case "MultiEdit":
    case "NotebookEdit":
      return `Edited ${file ?? "a file"}`;
    case "Write":
      return `Wrote ${file ?? "a file"}`;
    case "Read":
      return `Read ${file ?? "a file"}`;
    case "Bash":
    case "shell":
    case "exec_command":
      return commandLabel(input);
    case "apply_patch":
      return patchLabel(input, root);
    case "Grep":
      return withQuoted("Searched for", input, "pattern") ?? "Searched the repo";
    case "Glob":
      return withWords("Listed files matching", input, "pattern", 40) ?? "Listed files";
    case "WebFetch":
      return withWords("Fetched", input, "url", 60) ?? "Fetched a page";
    case "WebSearch":
      return withQuoted("Searched the web for", input, "query") ?? "Searched the web";
    case "Task":
    case "Agent":
      return withWords("Delegated:", input, "description", 50) ?? "Delegated a task";
    case "TodoWrite":
    case "update_plan":
      return "Updated the task list";
    case "tool":
      return "Tool call";
    default: {
      const [, connected] = /^mcp__.+?__(.+)$/s.exec(name) ?? [];
      return connected ? `Called ${connected.replaceAll("_", " ")}` : name;
    }
  }
}

function fileIn(input: unknown, root: SessionFolders): string | undefined {
  const path = field(input, "file_path") ?? field(input, "path") ?? field(input, "notebook_path");
  return path && sessionPath(path, root);
}

function commandLabel(input: unknown): string {
  const description = field(input, "description");
  if (description) return clip(description);
  const command = shellCommandText(input);
  return command ? `Ran ${clip(command, 60)}` : "Ran a command";
}

function patchLabel(input: unknown, root: SessionFolders): string {
  const changes = isFields(input) ? input.changes : undefined;
  const [first, ...others] = isFields(changes) ? Object.keys(changes) : [];
  if (first === undefined) return "Edited files";
  const edited = `Edited ${sessionPath(first, root)}`;
  return others.length === 0 ? edited : `${edited} and ${others.length} more`;
}

function withWords(words: string, input: unknown, key: string, length: number) {
  const value = field(input, key);
  return value && `${words} ${clip(value, length)}`;
}

function withQuoted(words: string, input: unknown, key: string) {
  const value = field(input, key);
  return value && `${words} "${clip(value, 40)}"`;
}

function field(input: unknown, key: string): string | undefined {
  if (typeof input !== "object" || input === null) return undefined;
  const value: unknown = Reflect.get(input, key);
  return typeof value === "string" && value !== "" ? value : undefined;
}
