import type { ActivityTool } from "@quillmere/schema/activity.ts";

export type ToolCategory = ActivityTool["category"];

const TOOLS: [ToolCategory, string[]][] = [
  ["edit", ["Edit", "MultiEdit", "Write", "NotebookEdit", "apply_patch", "edit", "write", "patch"]],
  ["command", ["Bash", "shell", "exec_command", "bash"]],
  ["read", ["Read", "read", "NotebookRead"]],
  ["search", ["Grep", "grep", "Glob", "glob", "list", "LS"]],
  ["web", ["WebFetch", "webfetch", "WebSearch", "web_search", "websearch"]],
  ["delegate", ["Task", "Agent", "task"]],
  ["plan", ["TodoWrite", "update_plan", "todowrite"]],
  ["question", ["AskUserQuestion", "ExitPlanMode", "question"]],
];

const CATEGORIES = new Map(
  TOOLS.flatMap(([category, names]) => names.map((name) => [name, category] as const)),
);

/** What kind of work a tool does, whichever agent's it is. */
export function categoryOf(toolName: string): ToolCategory {
  return CATEGORIES.get(toolName) ?? "other";
}
