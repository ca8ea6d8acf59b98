import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import { sessionPath } from "./session-paths.ts";
import { shellCommandText } from "./shell-command.ts";
import { categoryOf } from "./tool-category.ts";
import { type InputFields, isFields, pathOf, salvageInput, textOf } from "./tool-input.ts";

/** What an agent does with a call right now, for a person: "Editing src/day.js", or what it asks. */
export function toolActivity(name: string, input: unknown, folder?: string): string {
  const fields = salvageInput(input).fields ?? {};
  const path = pathOf(fields);
  const file = path && sessionPath(path, folder);
  const field = (key: string) => textOf(fields[key])?.trim() || undefined;
  switch (categoryOf(name)) {
    case "edit":
      return `Editing ${file ?? patchedFile(fields, folder) ?? "a file"}`;
    case "command":
      return field("description") ?? `Running ${shellCommandText(fields) ?? "a command"}`;
    case "read":
      return `Reading ${file ?? "a file"}`;
    case "search":
      return field("pattern") ? `Searching for ${field("pattern")}` : "Looking through files";
    case "web":
      if (field("url")) return `Reading ${field("url")}`;
      return field("query") ? `Searching the web for ${field("query")}` : "Searching the web";
    case "delegate":
      return field("description") ? `Delegating: ${field("description")}` : "Delegating a task";
    case "plan":
      return "Updating the plan";
    case "question":
      return name === "ExitPlanMode" ? "Asking to go ahead with a plan" : questionIn(fields);
    case "other":
      return `Using ${/^mcp__.+?__(.+)$/s.exec(name)?.[1]?.replaceAll("_", " ") ?? name}`;
  }
}

function patchedFile({ changes }: InputFields, folder?: string): string | undefined {
  const [path] = isFields(changes) ? Object.keys(changes) : [];
  return path && sessionPath(path, folder);
}

function questionIn({ questions }: InputFields): string {
  const [first] = Array.isArray(questions) ? questions : [];
  const question = isFields(first) ? textOf(first.question)?.trim() : undefined;
  return question ? `Asking: ${stripMarkdown(question)}` : "Asking a question";
}
