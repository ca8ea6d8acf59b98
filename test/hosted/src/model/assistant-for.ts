/*
 * Plays the model's side of a conversation without a model, by matching words in the newest
 * question. A request carries the whole transcript, and the next step is worked out from it alone,
 * so nothing is remembered between requests. The question gives a fixed list of tool calls, and
 * those that have an answer in the transcript are struck off. Calls that read go out first, then
 * those that propose a change, and once none is left the results are put into words with links.
 */
import type { ScriptedAnswer } from "./scripted-model.ts";

const WORD_PAUSE_MS = 15;
/**
 * Takes refs such as "HAR-12" and, with the optional middle part, "HAR-7KQM-12". Lower case does
 * not match.
 */
const ISSUE = /\b[A-Z][A-Z0-9]{0,9}-(?:[0-9][A-Z]{3}-)?\d+\b/;

type Calls = NonNullable<ScriptedAnswer["calls"]>;

/** What a tool answered: a list of anything. */
interface Result {
  name: string;
  output: Record<string, unknown>;
}

/**
 * The turn that a diligent assistant would take: it reads what the question is about, proposes what was
 * asked for, and cites what it read. README.md says which words do what.
 */
export function assistantFor(request: unknown): ScriptedAnswer | undefined {
  const { tools = [] } = Object(request);
  const offered = new Set<string>(tools.map((tool: unknown) => Object(tool).name));
  // A request that does not offer this tool is not the assistant's, and undefined leaves it to the
  // caller.
  if (!offered.has("dispatch_session")) return undefined;
  const { question, results } = turnIn(request);
  if (/\bfail/i.test(question)) return { text: ["Let me"], breaks: true };
  // The results are not looked at here, so the step ends when a request no longer offers the tool.
  if (/\bhard\b/i.test(question) && offered.has("use_stronger_model")) {
    return { text: ["One moment."], calls: [{ name: "use_stronger_model", input: {} }] };
  }
  const done = new Set(results.map(({ name }) => name));
  // A tool is struck off by name once it has answered, whatever it said, and that keeps the turn
  // from looping. "Start HAR-12" calls draft_prompt in the first request, dispatch_session with
  // the drafted prompt in the second, and gives the answer in the third.
  const calls = callsFor(question).filter(({ name }) => !done.has(name));
  const next = calls.filter(({ name }) => !isOffer(name));
  if (next.length > 0) return { calls: next };
  if (calls.length > 0) return { calls: calls.map((call) => filled(call, results)) };
  // The split keeps the blank at the end of each word, "a b" giving "a " and "b", so the pieces
  // join up to the same text.
  const words = answerFrom(results).split(/(?<= )/);
  const pauseMs = /\bslow/i.test(question) ? 20 * WORD_PAUSE_MS : WORD_PAUSE_MS;
  return { text: words, pauseMs, tokens: [2_000, 4_000, 500, words.length] };
}

/**
 * The first match wins, so the order of the tests matters. "New issue" must be tried before the
 * plain "new" that asks for news, and "write a doc" before the search that any "doc" sets off. A
 * ref alone comes after the requests to do something, since those may name an issue too.
 */
function callsFor(question: string): Calls {
  const [ref] = ISSUE.exec(question) ?? [];
  const about = ref ? [{ name: "read_issue", input: { ref } }] : [];
  if (/\b(start|put an agent|run)\b/i.test(question)) {
    const drafts = ref ? [{ name: "draft_prompt", input: { ref } }] : [];
    // Without a ref there is no draft, and the question itself stays the prompt.
    return [...drafts, { name: "dispatch_session", input: { issue: ref, prompt: question } }];
  }
  if (/\bwho should take\b/i.test(question) && ref) {
    const assign = { name: "assign_issue", input: { ref, assignee: "me" } };
    return [...about, { name: "list_people", input: {} }, assign];
  }
  const isIssue = /\b(new|create|draft) (an )?issue/i.test(question);
  const isDoc = /\b(write|save) (a )?doc/i.test(question);
  const title = question.slice(0, 80);
  if (isIssue || isDoc) {
    return [
      ...(isIssue ? [{ name: "draft_issue", input: { title, description: question } }] : []),
      ...(isDoc ? [{ name: "save_doc", input: { title, text: question } }] : []),
    ];
  }
  if (ref) return [...about, { name: "follow_links", input: { id: ref } }];
  if (/\b(doc|knowledge)/i.test(question)) {
    return [{ name: "search_docs", input: { query: lastWord(question) } }];
  }
  if (/\b(catch me up|attention|new)\b/i.test(question)) {
    return [
      { name: "what_needs_attention", input: {} },
      { name: "list_sessions", input: { limit: 5 } },
      { name: "list_issues", input: { filter: "doing", limit: 5 } },
    ];
  }
  return [{ name: "search", input: { query: lastWord(question) } }];
}

/**
 * These calls propose a change. They wait until the reading is done, and their presence adds the
 * line about the card to the answer.
 */
function isOffer(name: string): boolean {
  return ["dispatch_session", "draft_issue", "assign_issue", "save_doc"].includes(name);
}

/** A run starts with the prompt that was drafted for it. */
function filled({ name, input }: Calls[number], results: readonly Result[]): Calls[number] {
  const prompt = results.find((result) => result.name === "draft_prompt")?.output.prompt;
  return {
    name,
    input: { ...input, ...(name === "dispatch_session" && prompt ? { prompt } : {}) },
  };
}

/**
 * Results that have nothing to show are dropped. The last sentence stands in only when no part is
 * left at all.
 */
function answerFrom(results: readonly Result[]): string {
  const parts = results.flatMap((result) => partOf(result) ?? []);
  if (results.some(({ name }) => isOffer(name))) {
    parts.push("The card below does it once you apply it.");
  }
  return parts.join("\n\n") || "Nothing in this workspace says anything on it.";
}

/**
 * Keys are the fields under which a tool returns its list. Their order counts: partOf shows the
 * first one that is not empty and ignores the rest.
 */
const LISTS = {
  issues: { kind: "issue", heading: "In progress" },
  sessions: { kind: "session", heading: "Newest sessions" },
  docs: { kind: "doc", heading: "Docs" },
  people: { kind: "person", heading: "People" },
};

function partOf({ name, output }: Result): string | undefined {
  if (name === "read_issue") {
    const { ref, title, status, assignee, sessions } = output;
    if (!ref) return undefined;
    // The first session in the list is taken as the latest one.
    const [last] = Array.isArray(sessions) ? sessions : [];
    const worked = last ? ` It was worked on last in [[session:${Object(last).id}]].` : "";
    return `[[issue:${ref}]] (${title}) is in **${status}**, with ${assignee ?? "nobody"}.${worked}`;
  }
  if (name === "search" && Array.isArray(output.found)) {
    // Types outside these three are skipped before the cut to six, so they take up no places.
    const known = output.found.filter(({ type }) => ["issue", "session", "person"].includes(type));
    const lines = known.slice(0, 6).map(({ type, id }) => `- [[${type}:${id}]]`);
    const memories = Array.isArray(output.remembered) ? output.remembered : [];
    for (const { text, sessions } of memories.slice(0, 3)) {
      lines.push(`- ${text}${sessions[0] ? ` [[session:${sessions[0]}]]` : ""}`);
    }
    return lines.length > 0 ? `**Found**\n${lines.join("\n")}` : undefined;
  }
  for (const [list, { kind, heading }] of Object.entries(LISTS)) {
    const items = output[list];
    if (!Array.isArray(items) || items.length === 0) continue;
    const lines = items.slice(0, 5).map((item) => {
      // Issues are linked by ref, the other kinds by id. A person with openIssues 0 still reads "0
      // open issues", as only undefined leaves the words out.
      const { id, ref = id, title, outcome, openIssues } = Object(item);
      const more = outcome ?? (openIssues === undefined ? undefined : `${openIssues} open issues`);
      const words = kind === "issue" ? title : more;
      return `- [[${kind}:${ref}]]${words ? `: ${words}` : ""}`;
    });
    return `**${heading}**\n${lines.join("\n")}`;
  }
  return undefined;
}

/** The newest question, and what the tools answered since. */
function turnIn(request: unknown): { question: string; results: Result[] } {
  const { messages, input } = Object(request);
  const items: unknown[] = messages ?? input ?? [];
  // Tool results can come in a user message too, but as a list of blocks. Text content is what
  // marks a question that somebody typed.
  const asked = items.findLastIndex((item) => {
    const { role, content } = Object(item);
    return role === "user" && typeof content === "string";
  });
  const names = new Map<string, string>();
  const results: Result[] = [];
  for (const part of items.slice(asked + 1).flatMap(partsOf)) {
    // Two transcript formats are read with one chain of defaults, which fill in from left to
    // right. A tool_use has just an id, which becomes call_id; a tool_result has tool_use_id and
    // content, which becomes output. A function_call and its output share call_id.
    const { type, id, call_id = id, name, tool_use_id = call_id, content, output = content } = part;
    if (type === "tool_use" || type === "function_call") names.set(String(call_id), String(name));
    if (type !== "tool_result" && type !== "function_call_output") continue;
    // Results carry only the id of their call, so the call must come earlier in the transcript;
    // otherwise the name is empty.
    results.push({ name: names.get(String(tool_use_id)) ?? "", output: parsed(String(output)) });
  }
  return { question: String(Object(items[asked]).content), results };
}

function partsOf(item: unknown): Record<string, unknown>[] {
  const { content } = Object(item);
  return Array.isArray(content) ? content : [Object(item)];
}

/**
 * Text that is not JSON becomes an empty object, as does null, so partOf can read fields without a
 * check.
 */
function parsed(text: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}

/**
 * The last run of three or more letters or digits serves as the search term: "What do we know
 * about billing?" gives "billing". If there is none, the whole question does.
 */
function lastWord(question: string): string {
  return question.match(/[\p{L}\p{N}]{3,}/gu)?.at(-1) ?? question;
}
