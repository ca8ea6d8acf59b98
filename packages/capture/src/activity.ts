import type { ActivityTool, AgentActivityStatus } from "@quillmere/schema/activity.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { Fact, MessageFact } from "./harness/fact.ts";
import { recordOf, textOf } from "./harness/json.ts";
import { redacted } from "./redact.ts";

const LABEL_MAX = 160;

type Call = Extract<SessionContentBlock, { kind: "tool_use" }>;
type Kind = [category: ActivityTool["category"], doing: string, alone: string];

const edit: Kind = ["edit", "Editing", "Editing a file"];
const command: Kind = ["command", "Running", "Running a command"];
const read: Kind = ["read", "Reading", "Reading a file"];
const search: Kind = ["search", "Searching for", "Searching"];
const page: Kind = ["web", "Reading", "Reading a page"];
const web: Kind = ["web", "Searching the web for", "Searching the web"];
const delegate: Kind = ["delegate", "Delegating:", "Delegating a task"];
const plan: Kind = ["plan", "Updating the plan", "Updating the plan"];
const question: Kind = ["question", "Asking a question", "Asking a question"];

const KINDS = new Map<string, Kind>(
  Object.entries({
    Edit: edit,
    MultiEdit: edit,
    Write: edit,
    NotebookEdit: edit,
    apply_patch: edit,
    edit,
    write: edit,
    Bash: command,
    shell: command,
    exec_command: command,
    bash: command,
    Read: read,
    NotebookRead: read,
    read,
    Grep: search,
    Glob: search,
    LS: search,
    grep: search,
    glob: search,
    list: search,
    WebFetch: page,
    webfetch: page,
    WebSearch: web,
    web_search: web,
    websearch: web,
    Task: delegate,
    Agent: delegate,
    task: delegate,
    TodoWrite: plan,
    update_plan: plan,
    todowrite: plan,
    AskUserQuestion: question,
    ExitPlanMode: question,
    question,
  }),
);

/** What a session's agent does after these facts; nothing when they don't say. */
export function activityAfter(
  facts: readonly Fact[],
  harness: string,
  folder: string,
): AgentActivityStatus | undefined {
  return facts.reduce<AgentActivityStatus | undefined>((before, fact) => {
    const after = activityOf(fact, harness, folder);
    return after ? { ...after, source: "hook", harness } : before;
  }, undefined);
}

function activityOf(
  fact: Fact,
  harness: string,
  folder: string,
): Pick<AgentActivityStatus, "state" | "since" | "tool"> | undefined {
  if (fact.kind === "turn") {
    return { state: fact.edge === "start" ? "thinking" : "waiting", since: fact.at };
  }
  if (fact.kind !== "message") return undefined;
  const since = fact.at;
  const call = openCall(fact);
  if (call) {
    const tool = toolOf(call, folder);
    return { state: tool.category === "question" ? "waiting" : "tool", since, tool };
  }
  // Gemini CLI does not say when a turn ends, and writes calls only once they are done.
  const isLast = harness === "gemini" && fact.role === "assistant" && fact.text !== "";
  return { state: isLast ? "waiting" : "thinking", since };
}

function openCall({ blocks }: MessageFact): Call | undefined {
  const answered = new Set(
    blocks.flatMap((block) => (block.kind === "tool_result" ? [block.toolUseId] : [])),
  );
  return blocks
    .filter((block) => block.kind === "tool_use")
    .findLast(({ name, toolUseId }) => name !== "apply_patch" && !answered.has(toolUseId));
}

function toolOf({ name, input, toolUseId }: Call, folder: string): ActivityTool {
  const [category, doing, alone] = KINDS.get(name) ?? ["other", `Using ${name}`, `Using ${name}`];
  const subject = subjectOf(recordOf(input), folder);
  const label = subject && doing !== alone ? `${doing} ${subject}` : alone;
  return {
    name: name.slice(0, 100),
    category,
    label: redacted(label).replace(/\s+/g, " ").slice(0, LABEL_MAX),
    toolUseId: toolUseId.slice(0, 200),
  };
}

function subjectOf(input: Record<string, unknown>, folder: string): string | undefined {
  const file = textOf(input.file_path) ?? textOf(input.filePath) ?? textOf(input.notebook_path);
  if (file) return file.startsWith(`${folder}/`) ? file.slice(folder.length + 1) : file;
  const words = [
    input.description,
    input.command,
    input.cmd,
    input.pattern,
    input.query,
    input.url,
  ];
  return words.map((word) => textOf(word)).find(Boolean);
}
