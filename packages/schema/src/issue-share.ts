import { z } from "zod";
import { PrincipalRef } from "./events/envelope.ts";
import { ItemShareRetiredReason } from "./events/items.ts";
import type { EventType } from "./events/types.ts";
import { ORG_ID } from "./ids.ts";

/** What a person publishes about an issue. */
export const SHARED_ITEM_EVENT_TYPES = [
  "quillmere.item.created",
  "quillmere.item.updated",
  "quillmere.item.status_changed",
  "quillmere.item.assigned",
  "quillmere.item.prioritized",
  "quillmere.item.comment_posted",
  "quillmere.item.project_set",
  "quillmere.item.deleted",
] as const satisfies EventType[];

/** Published for the projects that shared issues sit in. */
export const SHARED_PROJECT_EVENT_TYPES = [
  "quillmere.project.created",
  "quillmere.project.updated",
  "quillmere.project.archived",
  "quillmere.project.deleted",
] as const satisfies EventType[];

/** The store where the events were written; a reader moves them to its own. */
export const IssueShareHome = z.object({ tenantId: z.guid(), workspaceId: z.guid() });
export type IssueShareHome = z.infer<typeof IssueShareHome>;

/** Who the publisher says they are: a claim, which may never name the reader. */
export const IssueShareTeam = z.object({
  orgId: z.string().regex(ORG_ID),
  userId: z.string().regex(/^user_[A-Za-z0-9]{1,64}$/),
});
export type IssueShareTeam = z.infer<typeof IssueShareTeam>;

/** The publisher, or an agent on their machine. */
export const IssueSharePrincipal = PrincipalRef.extend({
  displayName: z.string().min(1).max(200),
});
export type IssueSharePrincipal = z.infer<typeof IssueSharePrincipal>;

const repo = z.string().min(1).max(300);
const envelopes = z.array(z.unknown());

export const IssueShareItem = z.object({
  itemId: z.guid(),
  ref: z.string().nullable(),
  /** This person's own events, in the order of their ids. */
  events: envelopes,
  /** The repositories of its project. */
  projectRepos: z.array(z.string()),
  /** The teammate who made it, and the repository it came through: edits go there too. */
  origin: z.object({ owner: z.guid(), repo: z.string() }).nullable(),
  /** The projects it sits in or sat in. */
  projectIds: z.array(z.guid()),
});
export type IssueShareItem = z.infer<typeof IssueShareItem>;

/** What the store hands to git. `owner` is a device principal here and below. */
export const IssueSharePublish = z.object({
  home: IssueShareHome,
  owner: z.guid(),
  displayName: z.string(),
  principals: z.array(IssueSharePrincipal),
  items: z.array(IssueShareItem),
  projects: z.record(z.guid(), envelopes),
  /** Natural keys that this person declared for issues and projects. */
  remaps: envelopes,
  /** Restricted issues: git must not hold them any more. */
  withheld: z.array(z.guid()),
});
export type IssueSharePublish = z.infer<typeof IssueSharePublish>;

/** What git hands to the store: all that one teammate publishes through a repository. */
export const IssueShareImport = z.object({
  repo,
  owner: z.guid(),
  displayName: z.string().min(1).max(200),
  from: IssueShareHome,
  principals: z.array(IssueSharePrincipal).max(500),
  /** Older tools do not send it. */
  team: IssueShareTeam.optional(),
  events: envelopes.max(50_000),
  /** The issues it holds now. Others of theirs from this repository are retired. */
  items: z.array(z.guid()).max(50_000),
});
export type IssueShareImport = z.infer<typeof IssueShareImport>;

export const IssueShareImportResult = z.object({
  inserted: z.int(),
  duplicate: z.int(),
  refused: z.array(z.object({ id: z.string().nullable(), reason: z.string() })),
  shown: z.array(z.guid()),
  retired: z.array(z.guid()),
});
export type IssueShareImportResult = z.infer<typeof IssueShareImportResult>;

export const IssueShareRetire = z.object({
  repo,
  owner: z.guid().nullable(),
  reason: ItemShareRetiredReason,
  /** Still published; the rest is retired. */
  keep: z.array(z.guid()).max(50_000).default([]),
});
export type IssueShareRetire = z.infer<typeof IssueShareRetire>;
