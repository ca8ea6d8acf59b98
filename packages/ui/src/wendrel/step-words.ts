import type { WendrelStep } from "@quillmere/schema/assistant.ts";
import { joinNames, plural } from "@quillmere/schema/words.ts";
import { agentIdentity } from "../marks/agents.ts";

export type StepStatus = "running" | "done" | "error";

/** "Reading" while it runs, "Read" once done, and what follows "Could not". */
type Verbs = readonly [running: string, done: string, bare: string];

interface Phrase {
  verbs: Verbs;
  /** What it is about, with the number of things once that is known. */
  words: (count?: number) => string;
  /** How a count reads in parentheses. Left out: the words hold it. */
  found?: (count: number) => string;
}

const LOOK: Verbs = ["Looking at", "Looked at", "look at"];
const READ: Verbs = ["Reading", "Read", "read"];
const SEARCH: Verbs = ["Searching", "Searched", "search"];
const LOOK_UP: Verbs = ["Looking up", "Looked up", "look up"];
const CHECK: Verbs = ["Checking", "Checked", "check"];
const FOLLOW: Verbs = ["Following", "Followed", "follow"];
const DRAFT: Verbs = ["Drafting a prompt from", "Drafted a prompt from", "draft a prompt from"];

/** What a summary counts, in its order. */
const SUMMARY_KINDS = [
  ["issue", "issues"],
  ["session", "sessions"],
  ["doc", "docs"],
  ["person", "people"],
  ["memory", "memories"],
] as const;

/** One read as a line: "Looked at your 6 open issues". */
export function stepLabel(step: WendrelStep, status: StepStatus): string {
  const { verbs, words, found } = phrase(step);
  const [running, done, bare] = verbs;
  if (status === "error") return `Could not ${bare} ${words()}`;
  if (status === "running") return `${running} ${words()}`;
  const { count } = step;
  if (count === undefined) return `${done} ${words()}`;
  if (found) return `${done} ${words()} (${count === 0 ? "nothing found" : found(count)})`;
  return count === 0 ? `${done} ${words()}: none` : `${done} ${words(count)}`;
}

/** All finished reads in one line; undefined when there was none. */
export function turnSummary(steps: readonly WendrelStep[]): string | undefined {
  const last = steps.at(-1);
  if (!last) return undefined;
  const objects = [...new Set(steps.flatMap((step) => step.objects ?? []))];
  const counts = SUMMARY_KINDS.flatMap(([one, many]) => {
    const count = objects.filter((key) => key.startsWith(`${one}:`)).length;
    return count > 0 ? [plural(count, one, many)] : [];
  });
  return steps.length === 1 || counts.length === 0
    ? stepLabel(last, "done")
    : `Checked ${joinNames(counts)}`;
}

function phrase(step: WendrelStep): Phrase {
  const { what, subject, name, query } = step;
  const object = subject?.label ?? name;
  const sought = query ? ` for ${query}` : "";
  switch (what) {
    case "issues":
      return { verbs: LOOK, words: issuesWords(step) };
    case "sessions":
      return { verbs: LOOK, words: sessionsWords(step) };
    case "issue":
      return { verbs: READ, words: () => object ?? "an issue" };
    case "ticket":
      return { verbs: DRAFT, words: () => object ?? "an issue" };
    case "session":
      return { verbs: READ, words: () => sessionPhrase(step) };
    case "messages":
      return {
        verbs: READ,
        words: () => `the transcript of ${sessionPhrase(step)}`,
        found: (count) => plural(count, "message"),
      };
    case "docs":
      return { verbs: LOOK, words: (count) => `${numbered(count)}Knowledge ${noun(count, "doc")}` };
    case "doc_search":
      return {
        verbs: SEARCH,
        words: () => `Knowledge${sought}`,
        found: (count) => plural(count, "doc"),
      };
    case "doc":
      return { verbs: READ, words: () => (subject ? `the doc ${subject.label}` : "a doc") };
    case "people":
      return query
        ? {
            verbs: LOOK_UP,
            words: () => query,
            found: (count) => plural(count, "match", "matches"),
          }
        : {
            verbs: CHECK,
            words: () => "who is in the workspace",
            found: (count) => plural(count, "person", "people"),
          };
    case "memory":
      return {
        verbs: SEARCH,
        words: () => `memory${sought}`,
        found: (count) => plural(count, "result"),
      };
    case "graph":
      return {
        verbs: FOLLOW,
        words: () => (object ? `what links to ${object}` : "links in the workspace"),
        found: (count) => `${count} found`,
      };
    // Also what a newer backend reads.
    default:
      return { verbs: READ, words: () => name ?? "the workspace" };
  }
}

function issuesWords({ whose, filter, query }: WendrelStep): Phrase["words"] {
  const isNobodys = whose !== undefined && "none" in whose;
  const owner = ownerOf(whose);
  const state = (filter === "open" && "open ") || (filter === "done" && "finished ") || "";
  const doing = filter === "doing" ? " in progress" : "";
  const isPlain = !owner && !isNobodys && !state && !doing && !query;
  return (count) =>
    [
      ...[owner, numbered(count), isNobodys ? "unassigned " : "", state, isPlain ? "recent " : ""],
      ...[noun(count, "issue"), doing, query ? ` matching ${query}` : ""],
    ].join("");
}

function ownerOf(whose: WendrelStep["whose"]): string {
  if (!whose || "none" in whose) return "";
  return "you" in whose ? "your " : `${whose.name}'s `;
}

function sessionsWords({ filter, agent, query }: WendrelStep): Phrase["words"] {
  const state = filter === "live" || filter === "idle" || filter === "ended" ? `${filter} ` : "";
  const by = agent ? `${agentIdentity(agent).name} ` : "";
  const recent = state || by || query ? "" : "recent ";
  const matching = query ? ` matching ${query}` : "";
  return (count) => `${numbered(count)}${state}${recent}${by}${noun(count, "session")}${matching}`;
}

function sessionPhrase({ subject, name, yours }: WendrelStep): string {
  const title = subject?.label ?? name;
  const by = subject?.meta?.owner;
  const owner = yours ? "your" : by && `${by}'s`;
  if (!title || title === "Session") return owner ? `${owner} session` : "a session";
  return `${owner || "the"} session ${title}`;
}

const numbered = (count: number | undefined) => (count === undefined ? "" : `${count} `);
const noun = (count: number | undefined, one: string) => (count === 1 ? one : `${one}s`);
