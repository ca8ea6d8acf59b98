import { excerptHunks, patchSections } from "@quillmere/changes/patch-text.ts";
import { firstLine } from "./first-line.ts";
import { type Json, recordOf, recordsOf, textOf } from "./json.ts";

export interface Translated {
  name: string;
  input: Json;
}

const read = ({ path }: Json) => ({ name: "Read", input: { file_path: path } });
const grep = ({ pattern, path }: Json) => ({ name: "Grep", input: { pattern, path } });
const task = (input: Json) => {
  const description = textOf(input.description) ?? firstLine(textOf(input.prompt) ?? "");
  return { name: "Task", input: { ...input, description } };
};
const ofServer = ({ server, namespace, toolName, arguments: input }: Json) => ({
  name: `mcp__${textOf(server) ?? textOf(namespace) ?? "server"}__${textOf(toolName) ?? "tool"}`,
  input: recordOf(input),
});

/** Cursor's tools in the words of Claude Code, which the window reads. */
const TOOLS = new Map<string, (input: Json) => Translated>([
  [
    "StrReplace",
    ({ path, old_string, new_string, replace_all }) => ({
      name: "Edit",
      input: { file_path: path, old_string, new_string, replace_all },
    }),
  ],
  [
    "Write",
    ({ path, contents }) => ({ name: "Write", input: { file_path: path, content: contents } }),
  ],
  ["Shell", (input) => ({ name: "Bash", input })],
  ["Read", read],
  ["ReadFile", read],
  ["Grep", grep],
  ["rg", grep],
  [
    "Glob",
    ({ glob_pattern, target_directory }) => ({
      name: "Glob",
      input: { pattern: glob_pattern, path: target_directory },
    }),
  ],
  ["WebSearch", ({ search_term }) => ({ name: "WebSearch", input: { query: search_term } })],
  ["Task", task],
  ["Subagent", task],
  ["CallMcpTool", ofServer],
  ["CallDynamicTool", ofServer],
]);

/** A call as the window reads it. A patch becomes one for each change it makes. */
export function translated(name: string, given: unknown): Translated[] {
  const input = recordOf(given);
  const patch = name === "ApplyPatch" ? changesIn(textOf(given) ?? textOf(input.patch) ?? "") : [];
  return patch.length > 0 ? patch : [TOOLS.get(name)?.(input) ?? { name, input }];
}

function changesIn(patch: string): Translated[] {
  return [...patchSections(patch)].flatMap(([file_path, { type, lines }]): Translated[] => {
    if (type === "delete") return [{ name: "Delete", input: { path: file_path } }];
    if (type === "update") {
      return excerptHunks(lines).map((hunk) => ({
        name: "Edit",
        input: { file_path, old_string: hunk.old, new_string: hunk.new },
      }));
    }
    const added = lines.filter((line) => line.startsWith("+")).map((line) => line.slice(1));
    return [{ name: "Write", input: { file_path, content: added.join("\n") } }];
  });
}

/** The whole list after a call that may only say what changed. */
export function todosAfter(before: readonly Json[], { merge, todos }: Json): Json[] {
  const given = recordsOf(todos);
  if (merge !== true) return given;
  const changed = before.map((todo) => ({ ...todo, ...given.find(({ id }) => id === todo.id) }));
  return [...changed, ...given.filter(({ id }) => !before.some((todo) => todo.id === id))];
}
