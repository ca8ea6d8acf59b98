import { firstLine } from "./first-line.ts";
import { type Json, recordOf, recordsOf, textOf } from "./json.ts";

interface Translation {
  name: string;
  input?: (args: Json) => Json;
}

const read: Translation = {
  name: "Read",
  input: ({ file_path, absolute_path, paths, include }) => ({
    file_path: file_path ?? absolute_path ?? [paths ?? include].flat().join(", "),
  }),
};
const grep: Translation = {
  name: "Grep",
  input: ({ pattern, dir_path, path }) => ({ pattern, path: dir_path ?? path }),
};

const delegate: Translation = {
  name: "Task",
  input: (args) => {
    const prompt = textOf(args.prompt) ?? textOf(args.task) ?? textOf(args.objective) ?? "";
    return {
      description: textOf(args.description) ?? firstLine(prompt),
      prompt,
      subagent_type: args.agent_name,
    };
  },
};

/** Gemini CLI's tools in the words of Claude Code, which the window reads. */
const TOOLS: Record<string, Translation> = {
  replace: {
    name: "Edit",
    input: ({ file_path, old_string, new_string, allow_multiple, expected_replacements }) => ({
      file_path,
      old_string,
      new_string,
      replace_all: allow_multiple === true || Number(expected_replacements) > 1,
    }),
  },
  write_file: { name: "Write", input: ({ file_path, content }) => ({ file_path, content }) },
  run_shell_command: { name: "Bash" },
  read_file: read,
  read_many_files: read,
  grep_search: grep,
  search_file_content: grep,
  glob: {
    name: "Glob",
    input: ({ pattern, dir_path, path }) => ({ pattern, path: dir_path ?? path }),
  },
  list_directory: {
    name: "LS",
    input: ({ dir_path, path }) => {
      const folder = dir_path ?? path;
      return folder === "." ? {} : { path: folder };
    },
  },
  web_fetch: {
    name: "WebFetch",
    input: ({ url, prompt }) => ({ url: url ?? /https?:\/\/[^\s"'<>]+/.exec(String(prompt))?.[0] }),
  },
  google_web_search: { name: "WebSearch" },
  invoke_agent: delegate,
  delegate_to_agent: delegate,
  write_todos: {
    name: "TodoWrite",
    input: ({ todos }) => ({
      todos: recordsOf(todos)
        .filter(({ status }) => status !== "cancelled")
        .map(({ description, status }) => ({ content: description, status })),
    }),
  },
  ask_user: { name: "AskUserQuestion" },
  exit_plan_mode: { name: "ExitPlanMode", input: ({ plan }) => ({ plan }) },
};

export function translated(call: Json): { name: string; input: Json } {
  const name = textOf(call.name) ?? "tool";
  const args = recordOf(call.args);
  // Older versions call a subagent by its own name: only the result tells that it is one.
  if (textOf(call.resultDisplay)?.trimStart().startsWith(`Subagent ${name} Finished`)) {
    const [prompt] = Object.values(args);
    return translated({ name: "invoke_agent", args: { agent_name: name, prompt } });
  }
  const known = Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined;
  return {
    name: known?.name ?? mcpName(name, textOf(call.displayName) ?? ""),
    input: known?.input?.(args) ?? args,
  };
}

/** "mcp_my_server_find_it" does not say where the server's name ends; "find_it (my_server MCP Server)" does. */
function mcpName(name: string, displayName: string): string {
  if (!name.startsWith("mcp_")) return name;
  const server = /\((.+) MCP Server\)$/.exec(displayName)?.[1] ?? name.split("_")[1] ?? "";
  const start = `mcp_${server}_`;
  return name.startsWith(start) ? `mcp__${server}__${name.slice(start.length)}` : name;
}
