import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { sessionIdOf } from "../session-id.ts";
import type { Asked } from "./answers.ts";
import type { Fact, MessageFact, Reading } from "./fact.ts";

export const CODEX = "codex";

/** Something that somebody said. */
export interface Words {
  id: string;
  at: string;
  text: string;
}

/** What is known of a session of Codex while it is read. */
export interface Thread {
  thread: string;
  folder: string;
  /** A thread that is no session of the person's. */
  isOwn: boolean;
  /** Its instructions are the words of another agent. */
  isSubagent: boolean;
  /** Records numbered below this are copies of the parent's. */
  copiesEnd: number;
  at: string;
  thought: string;
  questions: Record<string, Asked[]>;
  spawns: string[];
  /** Patches whose outcome is not known yet. */
  patches: Record<string, { id: string; text: string }>;
  /** The newest patches that have been told: their own results say nothing more. */
  settledPatches: string[];
  /** Whether the file tells the person's words apart from what Codex injects. */
  hasWords: boolean;
  /** The newest of them in this turn: some versions write them in two forms. */
  lastWords?: { form: string; text: string };
  /** What may be the person's words, in a file that has no better. */
  maybeWords: Words[];
}

export const emptyThread: Thread = {
  thread: "",
  folder: "",
  isOwn: false,
  isSubagent: false,
  copiesEnd: 0,
  at: "",
  thought: "",
  questions: {},
  spawns: [],
  patches: {},
  settledPatches: [],
  hasWords: false,
  maybeWords: [],
};

export function turn(state: Thread, id: string, edge: "start" | "end" | "interrupted"): Fact {
  return { kind: "turn", session: sessionIdOf(CODEX, state.thread), id, at: state.at, edge };
}

export function message(
  state: Thread,
  { id, at, text }: Words,
  role: MessageFact["role"] = state.isSubagent ? "assistant" : "user",
  blocks: SessionContentBlock[] = [],
): Fact {
  return { kind: "message", session: sessionIdOf(CODEX, state.thread), id, at, role, text, blocks };
}

/** Older files have the person's words among the items only: known once the agent answers. */
export function withMaybeWords(before: Thread, { state, facts }: Reading<Thread>): Reading<Thread> {
  const said = before.maybeWords.map((maybe) => message(before, maybe));
  return { state: { ...state, maybeWords: [] }, facts: [...said, ...facts] };
}
