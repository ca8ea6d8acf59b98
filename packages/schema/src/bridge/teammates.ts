import type { AttentionStatus } from "../attention.ts";
import type { TailAnswer } from "../procedures/terminal.ts";
import type { TeammatePresence, TeammateWord } from "../teammate-state.ts";

/** A session that a teammate published in a repository's git. */
export interface TeammatePublishedRow {
  sessionId: string;
  /** The publisher's id; their name is `by`. */
  owner: string;
  by: string | null;
  /** Theirs in the teams that they share it with. */
  principalIds?: string[];
  title: string | null;
  agent: string | null;
  repo: string;
  createdAt: string | null;
  /** When it was published. */
  published: string;
  endedAt?: string | null;
  /** When something happened in it last. */
  lastEventAt?: string | null;
}

/** The published sessions, and the repositories that could not be read. */
export interface TeammateSessionList {
  sessions: TeammatePublishedRow[];
  problems: { repo: string; error: string }[];
}

/** A published session, read whole. */
export interface SharedSessionCopy {
  summary: Pick<
    TeammatePublishedRow,
    "by" | "title" | "agent" | "repo" | "createdAt" | "endedAt"
  > & {
    /** The folder on their computer that the agent worked in. */
    cwd?: string;
  };
  tail: TailAnswer;
}

/** A memory that a teammate published. */
export interface TeammateMemoryHit {
  /** The memory's own id. */
  cid: string;
  statement: string;
  type: string;
  /** Who wrote it. */
  by: string;
  /** Who published it; "" when unknown. */
  owner: string;
  repo: string;
  /** The session that it came from. */
  session: string | null;
  /** The events that support it. */
  cites: string[];
  /** When it was published. */
  published: string;
}

/** A teammate's session that this computer's daemon hears over the relay. */
export interface TeammateLiveRow {
  sessionId: string;
  person: { id: string; name: string | null };
  agent: string | null;
  title: string | null;
  repo: string | null;
  startedAt: string;
  lastEventAt: string | null;
  status: AttentionStatus;
  lastLine: string | null;
  state: TeammatePresence;
  /** When the daemon last heard of it. */
  heardAt: string;
}

export interface TeammateLiveView {
  /** Live ones first, then those not heard from, then those that ended lately. */
  sessions: TeammateLiveRow[];
  /** This computer can join them. */
  joinable: boolean;
  /** The daemon's sentence when its team layer is off. */
  off: string | null;
  /** Why the list could not be read. */
  error: string | null;
}

/** A page's hold on a joined session. */
export interface TeammateJoin {
  handle: string;
  sessionId: string;
  /** The runner's name, for sentences. */
  name: string;
  title: string | null;
  canSteer: boolean;
  /** The reader's own principal id. */
  me: string | null;
  /** Names by principal id. */
  people: Record<string, string>;
}

export interface TeammateStateView {
  kind: TeammateWord;
  words: string;
  canSteer: boolean;
}

/** What happened in a joined session since the cursor, in the shape of every tail. */
export interface TeammateTail extends Omit<TailAnswer, "interrupts" | "cursor"> {
  /** How many events were read since the join. */
  cursor: string;
  state: TeammateStateView;
  /** Why the reader may not follow the session any more, as a sentence. */
  shutOut?: string;
}
