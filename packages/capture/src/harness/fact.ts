import type { Environment } from "@quillmere/computer/environment.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { Json } from "./json.ts";

/** What a record says, in the same words for all agents. `session` is our id of the session. */
export type Fact = SessionFact | TitleFact | MessageFact | TurnFact | SpawnFact;

/** Comes before everything else that a session says. */
export interface SessionFact {
  kind: "session";
  session: string;
  /** The folder the agent works in. The first one counts for the whole life of the session. */
  folder: string;
  parent?: Parent;
  forkedFrom?: string;
}

/** What a subagent's file says of the call that started it. The parent's own file knows the rest. */
export interface Parent {
  session: string;
  /** The agent's own id of the subagent. */
  agentId: string;
  agentType?: string;
  toolUseId?: string;
  /** Set where one call began several subagents: the name that the call's result has for all of them. */
  group?: string;
  prompt?: string;
  startedAt?: string;
  /** The call stands in the same file, before it: there is nothing to wait for. */
  isWithin?: boolean;
}

interface TitleFact {
  kind: "title";
  session: string;
  title: string;
}

export interface MessageFact {
  kind: "message";
  session: string;
  /** Unique in the session, and the same whenever the record is read. */
  id: string;
  /** Empty when no record so far had a time. */
  at: string;
  role: "user" | "assistant";
  text: string;
  blocks: SessionContentBlock[];
  /** A file of the agent that holds the plan of a call in `blocks`. */
  plan?: { toolUseId: string; file: string };
}

interface TurnFact {
  kind: "turn";
  session: string;
  id: string;
  at: string;
  edge: "start" | "end" | "interrupted";
}

/** A call that starts a subagent. It comes again when its result names the subagent. */
export interface SpawnFact {
  kind: "spawn";
  session: string;
  toolUseId: string;
  at: string;
  agentType?: string;
  description?: string;
  prompt?: string;
  child?: string;
}

export interface Reading<State> {
  state: State;
  facts: Fact[];
}

/** Reads some records one after the other. */
export function readInTurn<State, Entry>(
  before: State,
  entries: readonly Entry[],
  read: (state: State, entry: Entry) => Reading<State>,
): Reading<State> {
  let state = before;
  const facts: Fact[] = [];
  for (const entry of entries) {
    const reading = read(state, entry);
    state = reading.state;
    facts.push(...reading.facts);
  }
  return { state, facts };
}

export interface SessionFile {
  path: string;
  /** The texts of the files that `beside` asked for; those that are missing are left out. */
  beside: Readonly<Record<string, string>>;
  /** The repositories that capture may read. */
  roots: readonly string[];
}

/** A folder of an agent, and which files below it are sessions. */
export interface Place {
  folder: string;
  file: RegExp;
}

/**
 * One agent's format as a pure fold: no files, no clock, no store. The state is plain JSON and is
 * kept with the reading position, so it stays small however long the session gets.
 */
export interface Reader<State> {
  /** The agent's id, with which its sessions are stamped. */
  id: string;
  start(file: SessionFile): State;
  /** `offset` is the place of the record's first byte in its file, which was last written to at `changedAt`. */
  read(state: State, record: Json, offset: number, changedAt: number): Reading<State>;
}

/** An agent that writes each session to a file of its own. */
export interface Harness<State> extends Reader<State> {
  places(home: string, env: Environment): Place[];
  /** Small files that tell about a session file. */
  beside(path: string): string[];
  /** What the files of one session share in their paths, where it may go on in another one. */
  sharedPath?(path: string): string;
  /** How a record begins: finds the second of two records that share a line. */
  recordStarts: readonly string[];
}
