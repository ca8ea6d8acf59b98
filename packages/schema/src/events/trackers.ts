import { z } from "zod";
import { IssuePriority, IssueStatusCategory } from "../issues.ts";
import { UtcDateTime } from "./envelope.ts";
import { filled, inWorkspace } from "./fields.ts";

export const TrackerSource = z.enum(["linear", "jira", "github"]);
export type TrackerSource = z.infer<typeof TrackerSource>;

/** A user as the provider sees them; who they are here is decided elsewhere. */
export const ProviderUser = z.object({
  id: filled,
  displayName: z.string().optional(),
  email: z.string().optional(),
});
export type ProviderUser = z.infer<typeof ProviderUser>;

/** Enough of a project to file an issue in it before the project itself is synced. */
export const TrackerProjectRef = z.object({
  externalId: filled,
  name: filled,
  color: z.string().optional(),
});
export type TrackerProjectRef = z.infer<typeof TrackerProjectRef>;

const connection = { connectionId: z.guid(), ...inWorkspace, provider: filled };

export const TrackerConnectionCreatedPayload = z.object({
  ...connection,
  /** What the connection covers; only the provider's own module reads it. */
  scope: z.record(z.string(), z.unknown()).optional(),
  /** A handle into the credential store and a masked tail, never the credential. */
  credentialRef: filled,
  credentialHint: filled.optional(),
  credentialKind: z.enum(["api_key", "oauth"]).optional(),
  /** From the provider's status names to ours. */
  statusOverrides: z.record(z.string(), z.string()).optional(),
  account: z.object({ id: filled, name: filled }).optional(),
  /** Whom the credential acts as, where each person connects an account of their own. */
  viewer: z.object({ id: filled, name: z.string().optional() }).optional(),
});
export type TrackerConnectionCreatedPayload = z.infer<typeof TrackerConnectionCreatedPayload>;

export const TrackerConnectionEndedPayload = z.object({
  ...connection,
  reason: z.string().optional(),
});
export type TrackerConnectionEndedPayload = z.infer<typeof TrackerConnectionEndedPayload>;

/** An issue looked up by its key: no body. */
export const TicketMetadata = z.object({
  source: TrackerSource,
  key: filled,
  title: z.string().optional(),
  status: z.string().optional(),
  assignee: z.string().optional(),
  assigneeEmail: z.string().optional(),
  url: z.url().optional(),
  updatedAt: UtcDateTime.optional(),
});
export type TicketMetadata = z.infer<typeof TicketMetadata>;

/** `externalId` stays when the tracker gives an issue another key. */
const synced = { provider: TrackerSource, connectionId: z.guid(), externalId: filled };

/** In `description`, `assignee` and `project`, null clears and absent changes nothing. */
export const TrackerIssueSyncedPayload = z.object({
  ...synced,
  key: filled,
  title: filled,
  description: z.string().nullable().optional(),
  /** The tracker's own word; `statusCategory` is what it means. */
  statusName: z.string().optional(),
  statusCategory: IssueStatusCategory,
  priority: IssuePriority.optional(),
  priorityLabel: z.string().optional(),
  labels: z.array(z.string()).optional(),
  assignee: ProviderUser.nullable().optional(),
  scope: z.string().optional(),
  url: z.url().optional(),
  createdAt: UtcDateTime.optional(),
  updatedAt: UtcDateTime,
  archived: z.boolean().optional(),
  project: TrackerProjectRef.nullable().optional(),
});
export type TrackerIssueSyncedPayload = z.infer<typeof TrackerIssueSyncedPayload>;

export const TrackerProjectSyncedPayload = z.object({
  ...synced,
  name: filled,
  description: z.string().nullable().optional(),
  color: z.string().optional(),
  state: z.string().optional(),
  url: z.url().optional(),
  updatedAt: UtcDateTime,
  archived: z.boolean().optional(),
});
export type TrackerProjectSyncedPayload = z.infer<typeof TrackerProjectSyncedPayload>;

/** The issue stands by id and key, so that it is found either way. */
export const TrackerCommentSyncedPayload = z.object({
  ...synced,
  issueExternalId: filled,
  issueKey: filled,
  /** Empty once the comment is deleted. */
  body: z.string(),
  author: ProviderUser.nullable().optional(),
  createdAt: UtcDateTime,
  updatedAt: UtcDateTime,
  deleted: z.boolean().optional(),
});
export type TrackerCommentSyncedPayload = z.infer<typeof TrackerCommentSyncedPayload>;
