import type { DeliveryWait } from "../delivery.ts";
import type { Distillate } from "../distillate.ts";
import type { SessionDocMode } from "../events/docs.ts";
import type { ObjectVisibility } from "../events/visibility.ts";
import type { SessionPullRequest, SessionStatus, WaitingFor } from "../session-status.ts";

/** How a message reaches the agent: at once, at its next boundary, or not at all. */
export type SessionReach = "none" | "queue" | "boundary";

export type RunsOn = "cloud" | "machine";

/** The issue that a session works on. */
export interface WorkLink {
  kind: "item" | "ticket";
  ref: string;
  /** The issue's own title, never the session's. */
  title: string | null;
  url: string | null;
  entityId: string | null;
}

export interface SessionParticipant {
  /** "starter" for the first one. */
  role: string;
  principalId: string;
  name: string | null;
  kind: "human" | "agent";
}

/** Facts of a session as text; a key is there only when its value is known. */
export interface SessionAttributes {
  name?: string;
  title?: string;
  goal?: string;
  /** The agent stamp. */
  agent?: string;
  /** The repository's identity. */
  repository?: string;
  repo?: string;
  endedAt?: string;
  endedReason?: string;
  captureMovedTo?: "local" | "hosted";
  captureMovedHost?: string;
  captureMovedAt?: string;
  projectEntityId?: string;
  teamEntityId?: string;
}

/** One row of every list of sessions. Lists are polled every few seconds: keep it under 2 KB. */
export interface SessionRow {
  sessionId: string;
  entityId: string;
  displayTitle: string | null;
  startedAt: string;
  /** The newest thing that someone did in it. */
  lastEventAt: string | null;
  live: boolean;
  neverStarted: boolean;
  /** A run was asked for that no machine has taken up yet. */
  sent?: true;
  concluded: boolean;
  needsInput: boolean;
  waitingOn?: WaitingFor;
  background?: { pill: string; label: string };
  attributes: SessionAttributes;
  participants: SessionParticipant[];
  humanName?: string;
  work: { primary: WorkLink | null };
  repo: string | null;
  status: SessionStatus | null;
  runsOn: RunsOn | null;
  sharedThroughGit: boolean;
  visibility: ObjectVisibility;
  /** What it does now, in one line; only while live. */
  lastActivity?: string;
  outcome: string | null;
  lastAgentMessage: string | null;
}

/** A session as its own page shows it. */
export interface SessionRecord
  extends Pick<
    SessionRow,
    "startedAt" | "lastEventAt" | "concluded" | "live" | "attributes" | "participants"
  > {
  run: {
    repository?: { fullName: string };
    ended?: { reason: string; detail?: string };
  } | null;
  work: { primary: WorkLink | null; alsoMentioned: WorkLink[] };
  reach: SessionReach;
  /** Captured, and its hooks may hand messages over. */
  steerable: boolean;
  /** A terminal wrapper is attached. */
  terminal: boolean;
  waitsFor?: DeliveryWait;
}

export interface SessionDetail {
  session: SessionRecord;
  /** Everything that was remembered of the session, not decisions alone. */
  decisions: { statement: string; memoryType: string; citationEventId?: string }[];
  lastMessage: { text: string } | null;
  neverStarted: boolean;
  /** The session that did the work in its place. */
  workedIn: { sessionId: string; title: string | null } | null;
  distillate: Distillate | null;
  status: SessionStatus | null;
  prs: SessionPullRequest[];
}

export interface SessionSharingView {
  scope: ObjectVisibility;
  grantedTo: {
    principalId: string;
    name: string | null;
    starter: boolean;
    grantedBy: NamedPrincipal | null;
    grantedAt: string;
  }[];
  canChange: boolean;
  /** A subagent's session is as visible as the one that started it. */
  inheritsFrom: { sessionId: string; title: string | null } | null;
  startedBy: NamedPrincipal | null;
}

export interface NamedPrincipal {
  principalId: string;
  name: string | null;
}

export interface SessionDocRow {
  docEntityId: string;
  title: string;
  mode: SessionDocMode;
}

export interface SessionKnowledgeState {
  sessionId: string;
  /** Docs that cite it. */
  docs: number;
  summary: "summarized" | "too_short" | "waiting";
}
