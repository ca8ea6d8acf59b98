import { z } from "zod";
import type { MentionRef } from "../events/envelope.ts";
import type { IssuePriority, ShownStatusCategory } from "../issues.ts";
import { query } from "./procedure.ts";
import type { SessionRow } from "./session-records.ts";

/** One issue in a list: of our own, or synced from a tracker. */
export interface IssueRow {
  /** Only an "item" takes comments and sessions. */
  kind: "item" | "ticket";
  entityId: string;
  ref: string;
  title: string;
  /** In words, those of the tracker for a ticket. */
  status: string;
  statusGroup: "open" | "doing" | "done";
  statusCategory: ShownStatusCategory;
  priority: IssuePriority;
  priorityLabel: string | null;
  labels: string[];
  assignee: { id: string; kind: "human" | "agent"; name: string | null } | null;
  /** The tracker's page. */
  url: string | null;
  /** The tracker's id; null for an issue that was made here. */
  provider: string | null;
  updatedAt: string | null;
  /** False: its fields belong to the tracker. */
  writable: boolean;
  /** Sessions that the reader may see. */
  sessionCount: number;
  projectEntityId: string | null;
  teamEntityId: string | null;
}

export interface IssuesPayload {
  /** The newest activity first. */
  issues: IssueRow[];
  identity: {
    principalId: string;
    /** Accounts of trackers with the reader's name that nobody linked to the reader. */
    unmerged: { name: string | null; assigned: number }[];
  };
  /** Keys of a synced tracker that sessions name and no sync has brought. */
  unresolved: { count: number; sample: string[] };
  truncated: boolean;
}

/** A session that worked on an issue. */
export interface IssueRailSession
  extends Pick<
    SessionRow,
    | "entityId"
    | "sessionId"
    | "displayTitle"
    | "attributes"
    | "live"
    | "concluded"
    | "lastEventAt"
    | "startedAt"
    | "outcome"
  > {
  /** "written": somebody attached it, or it was started on the issue. */
  linkKind: "written" | "inferred";
  evidence: { commits: number; mentions: number };
}

/** Something that was recorded about an issue. */
export interface DecisionRow {
  statement: string;
  citationEventId: string;
  /** "Decision", "Process", "Commitment", "OwnershipClaim", … */
  memoryType: string;
  recordedAt?: string;
  sessionId?: string;
  /** Not everybody who may open the issue may read it. */
  isPrivate?: true;
}

export interface IssueCommit {
  sha: string | null;
  message: string | null;
  /** Free of credentials. */
  remoteUrl: string | null;
  repo: string | null;
}

export interface IssueComment {
  commentId: string;
  eventId: string;
  authorPrincipalId: string | null;
  authorName: string | null;
  source: string | null;
  occurredAt: string;
  text: string;
  mentions: MentionRef[];
}

export interface IssueDetail {
  issue: IssueRow;
  /** Of an issue that was made here; the same goes for `createdAt`. */
  itemId: string | null;
  createdAt: string | null;
  /** Markdown. */
  description: string | null;
  /** Live ones first, then the newest activity. */
  sessions: IssueRailSession[];
  decisions: DecisionRow[];
  commits: IssueCommit[];
  comments: IssueComment[];
}

export const issueProcedures = {
  /** By entity id, by ref, or by the key of a ticket. */
  "issues.detail": query(z.object({ entityId: z.string().min(1) })).answers<IssueDetail>(),
  "issues.list": query(
    z.object({ limit: z.int().min(1).max(2000).default(2000) }).default({ limit: 2000 }),
  ).answers<IssuesPayload>(),
};
