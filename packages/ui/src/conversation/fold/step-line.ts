import { type SessionFolders, sessionPath } from "@quillmere/changes/session-paths.ts";
import { shellCommandText } from "@quillmere/changes/shell-command.ts";
import { categoryOf, type ToolCategory } from "@quillmere/changes/tool-category.ts";
import { plural } from "@quillmere/schema/words.ts";
import { isFields } from "../../live/fields.ts";
import { clip, toolLabel } from "./tool-label.ts";

/** Other harnesses' names for the tools that `toolLabel` knows. */
const ALIAS: ReadonlyMap<string, string> = new Map([
  ["bash", "Bash"],
  ["read", "Read"],
  ["edit", "Edit"],
  ["write", "Write"],
  ["grep", "Grep"],
  ["glob", "Glob"],
  ["webfetch", "WebFetch"],
  ["websearch", "WebSearch"],
  ["web_search", "WebSearch"],
  ["task", "Task"],
  ["todowrite", "TodoWrite"],
]);

/** A shell that runs one quoted script. */
const WRAPPED = /^\/bin\/(?:sh|bash|zsh)\s+-l?c\s+(["'])(.*)\1$/s;

/** `cd /home/ada/harbor &&` in front of another command. */
const GOES_TO = /^cd\s+(?:"([^"]+)"|'([^']+)'|([^\s"'&;|]+))\s*(?:&&|;)\s*(?=\S)/;

/** What one step of an activity is read from. */
export interface StepFacts {
  id: string;
  name: string;
  input?: unknown;
}

/** The command that a call ran, as a person would have typed it. */
export function commandText(input: unknown): string | undefined {
  const command = shellCommandText(input) ?? filled(input, "cmd") ?? filled(input, "command");
  const typed = command?.trim();
  return (typed && WRAPPED.exec(typed)?.[2]?.trim()) || typed;
}

/** Agents like to go to the folder first that their session is in. */
function withoutOwnFolder(command: string, root: SessionFolders): string {
  const [going = "", ...quoted] = GOES_TO.exec(command) ?? [];
  const folder = quoted.find((name) => name)?.replace(/(?!^)\/$/, "");
  return folder && [root].flat().includes(folder) ? command.slice(going.length) : command;
}

/** The file that a call names. */
export function fileOf(input: unknown): string | undefined {
  return (
    filled(input, "file_path") ??
    filled(input, "filePath") ??
    filled(input, "path") ??
    filled(input, "notebook_path")
  );
}

/** One step of an activity, in one line. */
export function stepLine({ id, name, input }: StepFacts, root: SessionFolders): string {
  const category = categoryOf(name);
  if (category === "command") {
    const description = filled(input, "description");
    if (description) return clip(description);
    const command = commandText(input);
    return command ? `Ran ${clip(withoutOwnFolder(command, root), 60)}` : "Ran a command";
  }
  if (name === "list" || name === "LS") {
    const folder = fileOf(input);
    return folder ? `Listed ${sessionPath(folder, root)}` : "Listed files";
  }
  if (category === "question") {
    return name === "ExitPlanMode" ? "Asked to go ahead with a plan" : "Asked a question";
  }
  if (category === "plan") return "Updated the plan";
  const path = filled(input, "filePath");
  const known = isFields(input) && path && !filled(input, "file_path");
  return toolLabel(
    {
      kind: "tool",
      toolUseId: id,
      name: ALIAS.get(name) ?? name,
      input: known ? { ...input, file_path: path } : input,
    },
    root,
  );
}

/** Finished steps folded into a sentence: "Read 3 files, ran 2 commands and made 1 edit". */
export function activitySummary(
  steps: readonly { category: ToolCategory; status: string }[],
): string | undefined {
  const count = (...categories: ToolCategory[]) =>
    steps.filter(({ category }) => categories.includes(category)).length;
  const counted: [number, (count: number) => string][] = [
    [count("read"), (files) => `read ${plural(files, "file")}`],
    [count("search"), (times) => (times === 1 ? "searched once" : `searched ${times} times`)],
    [count("command"), (commands) => `ran ${plural(commands, "command")}`],
    [count("edit"), (edits) => `made ${plural(edits, "edit")}`],
    [count("web"), (pages) => `looked at ${plural(pages, "page")}`],
    [count("delegate"), (tasks) => `delegated ${plural(tasks, "task")}`],
    [count("other", "plan", "question"), (tools) => `used ${plural(tools, "tool")}`],
  ];
  const parts = counted.flatMap(([number, words]) => (number > 0 ? [words(number)] : []));
  const last = parts.at(-1);
  if (last === undefined) return undefined;
  const others = parts.slice(0, -1).join(", ");
  const sentence = others ? `${others} and ${last}` : last;
  const failed = steps.filter(({ status }) => status === "error").length;
  const ending = failed > 0 ? ` (${failed} failed)` : "";
  return `${sentence.charAt(0).toUpperCase()}${sentence.slice(1)}${ending}`;
}

/** A field that holds more than white space, as it stands. */
function filled(input: unknown, key: string): string | undefined {
  const value = isFields(input) ? input[key] : undefined;
  return typeof value === "string" && value.trim() !== "" ? value : undefined;
}
