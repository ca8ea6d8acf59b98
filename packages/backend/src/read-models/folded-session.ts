import { LAUNCHED_AGENT_SUFFIX, NATIVE_SESSION_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { BackgroundJob } from "@quillmere/schema/events/runs.ts";
import type { ObjectVisibility } from "@quillmere/schema/events/visibility.ts";
import type { SessionPullRequest } from "@quillmere/schema/session-status.ts";
import type { Latest } from "./latest.ts";

/**
 * All that a session's row is made of. Events may be folded in any order: capture brings old ones
 * late, and a rebuild goes through whole sessions while new events arrive.
 */
export interface FoldedSession {
  created?: {
    at: string;
    title: string;
    goal?: string;
    agent?: string;
    cwd?: string;
    starterId: string;
    starterKind: "human" | "agent";
    /** The top session of a subagent's. */
    rootSessionId?: string;
    throughGit: boolean;
    isCopy?: true;
  };
  title?: Latest<string>;
  name?: Latest<string | null>;
  repository?: Latest<string>;
  visibility?: Latest<ObjectVisibility>;
  projectId?: Latest<string | null>;
  teamId?: Latest<string | null>;
  /** The issue that the session was attached to last. */
  itemId?: Latest<string>;
  ended?: Latest<string | null>;
  /** Where the log holds the ending that came last. */
  endArrival?: number;
  moved?: Latest<{ to: "local" | "hosted"; host: string }>;
  localTeam?: Latest<string | null>;
  /** Where its hooks may hand messages over; empty after a revocation. */
  consent?: Latest<string[]>;
  /** Where the log holds the latest revocation: messages from before are never handed over. */
  revocation?: number;
  terminals: Record<string, "attached" | "detached">;
  request?: Latest<{ requestId: string; runtimeId: string; repository: string; arrival: number }>;
  /** Where the log holds the start of a run that came last. */
  startArrival?: number;
  declined: string[];
  runs: Record<string, RunFacts>;
  /** By type: where the log holds the newest event that tells how the session stands. */
  standing: Record<string, Latest<number>>;
  transcript: TranscriptFacts;
  /** The newest thing that someone did in it. */
  lastEventAt?: string;
  /** The newest sign that the agent was at work. */
  lifeAt?: string;
  pullRequests: SessionPullRequest[];
}

/** One run of a session. Its end may be known before its start. */
export interface RunFacts {
  started?: {
    at: string;
    id: string;
    /** Where the log holds it: the run that came last is the latest. */
    arrival: number;
    place: "cloud" | "machine";
    host?: string;
    cwd?: string;
    harness: string;
    /** Silence for this long means that the run is dead. */
    leaseTtlMs: number;
    repository?: string;
  };
  background?: Latest<BackgroundJob[]>;
  ended?: Latest<{ reason: string; detail?: string }>;
}

/** What the newest entry of a transcript leaves the agent with. */
export type Tip =
  | { kind: "prompt" | "answer" | "results" | "interrupted" }
  | {
      kind: "calls";
      asks?: "question" | "plan";
      /** The call that asks. */
      askId?: string;
      watchesCi?: boolean;
      label: string;
    };

export interface TranscriptFacts {
  tip?: Latest<Tip>;
  /** The beginnings of the newest words of a person to the agent, and of the agent. */
  prompt?: Latest<string>;
  answer?: Latest<string>;
  /** The newest results of tool calls, oldest first: the failure's first line, or null. */
  steps: { id: string; failure: string | null }[];
  /** How often each issue is named in the texts. */
  mentions: Record<string, number>;
}

/** Started by Quillmere, which can also stop it. */
export function isNative(state: FoldedSession): boolean {
  const agent = state.created?.agent ?? "";
  return agent === NATIVE_SESSION_AGENT || agent.endsWith(LAUNCHED_AGENT_SUFFIX);
}

/** What people call a session: the name that somebody gave it, else its newest title. */
export function titleOf({ name, title }: FoldedSession): string | null {
  return name?.value ?? title?.value ?? null;
}

export function emptySession(): FoldedSession {
  return {
    terminals: {},
    declined: [],
    runs: {},
    standing: {},
    transcript: { steps: [], mentions: {} },
    pullRequests: [],
  };
}
