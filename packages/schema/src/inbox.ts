import { z } from "zod";
import type { ItemStatus } from "./issues.ts";

/** An answer with so many rows may leave out older ones. */
export const MOST_INBOX_ROWS = 500;

/** In the order in which people see them. */
export const InboxBox = z.enum(["inbox", "unread", "flagged", "archived", "deleted"]);
export type InboxBox = z.infer<typeof InboxBox>;

export type InboxRowKind =
  | "item_assigned"
  | "comment"
  | "item_status"
  | "session_mention"
  | "session_message"
  | "session_failed"
  | "team_added"
  | "project_lead"
  | "session_concluded"
  | "forwarded"
  | "access_request";

/**
 * "direct" turns to the person and notifies. "activity" is what agents did around the workspace: it
 * never counts as new.
 */
export type InboxAttention = "direct" | "update" | "activity";

/** What its reader did with a row. */
export interface InboxRowState {
  read: boolean;
  flagged: boolean;
  archived: boolean;
  /** Null unless the row is deleted. */
  deletedAt: string | null;
}

/** An absent field changes nothing. */
export const InboxChange = z.object({
  read: z.boolean().optional(),
  flagged: z.boolean().optional(),
  archived: z.boolean().optional(),
  deleted: z.boolean().optional(),
});
export type InboxChange = z.infer<typeof InboxChange>;

export interface InboxIssue {
  entityId: string;
  ref: string;
  title?: string;
  /** A ticket is changed and answered in its tracker alone. Older backends leave it out. */
  kind?: "item" | "ticket";
}

interface NamedObject {
  entityId: string;
  name: string;
}

/** Facts of particular kinds of rows. */
export interface InboxDetail {
  /** What the issue was moved to. */
  status?: string;
  /** What the session works on. */
  issue?: InboxIssue;
  team?: NamedObject;
  project?: NamedObject;
  /** Why the session stopped. */
  reason?: string;
  /** "granted" once the person who asked can open the session. */
  access?: string;
  decisions?: { statement: string; citationEventId: string }[];
  contributors?: { principalId: string; kind: "human" | "agent"; name?: string }[];
  commits?: number;
  openQuestions?: string[];
}

/** Something that happened and concerns its reader. */
export interface InboxRow {
  /** The same for ever: a key that was seen once is never announced again. */
  key: string;
  kind: InboxRowKind;
  at: string;
  /** Never the reader; null where it names nobody. */
  actorPrincipalId: string | null;
  /** Older backends leave it out. */
  attention?: InboxAttention;
  state: InboxRowState;
  item?: InboxIssue & { title: string; status?: ItemStatus };
  session?: { sessionId: string; entityId: string; title: string | null; agent?: string };
  /** Markdown: a comment, a message, an outcome or a note. */
  text?: string;
  eventId?: string;
  detail?: InboxDetail;
}

export function attentionOf({ attention = "update" }: Pick<InboxRow, "attention">): InboxAttention {
  return attention;
}

export function countsAsNew(row: Pick<InboxRow, "attention" | "state">): boolean {
  return !row.state.read && attentionOf(row) !== "activity";
}

/** The one rule of which box holds which rows, for the backend and for changes that a window shows at once. */
export function inBox(box: InboxBox, row: Pick<InboxRow, "attention" | "state">): boolean {
  const { flagged, archived, deletedAt } = row.state;
  if (deletedAt !== null || box === "deleted") return deletedAt !== null && box === "deleted";
  switch (box) {
    case "flagged":
      return flagged;
    case "archived":
      return archived;
    case "unread":
      return !archived && countsAsNew(row);
    case "inbox":
      return !archived;
  }
}

/** Deleting a row twice keeps the first time. */
export function applyChange(
  state: InboxRowState,
  { read = state.read, flagged = state.flagged, archived = state.archived, deleted }: InboxChange,
  now: number,
): InboxRowState {
  const { deletedAt: before } = state;
  const after = deleted ? (before ?? new Date(now).toISOString()) : null;
  return { read, flagged, archived, deletedAt: deleted === undefined ? before : after };
}
