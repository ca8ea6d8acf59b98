import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";
import { IssuePriority } from "./issues.ts";

export const HostedIssueComment = z.object({
  /** In the hosted workspace. */
  commentId: z.string().min(1).max(200),
  text: z.string().max(20_000),
  authorName: z.string().max(200).nullable(),
  /** Written by the person who imports. */
  mine: z.boolean(),
  occurredAt: IsoDateTime,
});
export type HostedIssueComment = z.infer<typeof HostedIssueComment>;

/** An issue of a hosted workspace, brought to a Local team. */
export const HostedIssue = z.object({
  /** The Local id is derived from it, so importing twice makes one issue. */
  hostedEntityId: z.guid(),
  /** Kept, so that links and commits naming it still find the issue. */
  ref: z.string().min(1).max(40),
  title: z.string().min(1).max(500),
  description: z.string().max(100_000).nullable(),
  status: z.string().max(60),
  priority: IssuePriority,
  labels: z.array(z.string().max(100)).max(50),
  links: z.array(z.object({ url: z.url(), title: z.string().max(300).optional() })).max(50),
  /** In this computer's store, when the assignee was matched; else only the name is kept. */
  assigneePrincipalId: z.guid().nullable(),
  assigneeName: z.string().max(200).nullable(),
  project: z.string().max(200).nullable(),
  parentRef: z.string().max(40).nullable(),
  createdAt: IsoDateTime.nullable(),
  url: z.url().nullable(),
  comments: z.array(HostedIssueComment).max(1000),
  /** Links only: the sessions stay where they are. */
  sessions: z.array(z.object({ title: z.string().max(300).nullable(), url: z.url() })).max(100),
});
export type HostedIssue = z.infer<typeof HostedIssue>;

export const HostedImportRequest = z.object({
  /** The hosted workspace's name, for a note in each issue. */
  workspace: z.string().min(1).max(200),
  issues: z.array(HostedIssue).max(5000),
});
export type HostedImportRequest = z.infer<typeof HostedImportRequest>;

export const HostedImportResult = z.object({
  /** The refs of issues made now, and of those that were here before. */
  created: z.array(z.string()),
  already: z.array(z.string()),
  /** To issues that were here before. */
  commentsAdded: z.int(),
  skipped: z.array(z.object({ ref: z.string(), reason: z.string() })),
  /** Names of assignees whom nobody here matched. */
  unassigned: z.array(z.string()),
});
export type HostedImportResult = z.infer<typeof HostedImportResult>;
