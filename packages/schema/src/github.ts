import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";
import { filled, positive } from "./events/fields.ts";
import { OWNER_NAME } from "./ids.ts";

/** GitHub's node id: the key of each of its objects. */
export const NodeId = z.string().min(1).max(200);
export type NodeId = z.infer<typeof NodeId>;

export const GitHubFullName = z.string().regex(OWNER_NAME, "owner/name");
export type GitHubFullName = z.infer<typeof GitHubFullName>;

/** An account as GitHub reports it, never a principal of ours. */
export const GitHubActor = z.object({ nodeId: NodeId, login: filled });
export type GitHubActor = z.infer<typeof GitHubActor>;

/** The name is for display, as it was when the object was read. */
export const RepositoryRef = z.object({
  repositoryNodeId: NodeId,
  repositoryFullName: GitHubFullName,
});
export type RepositoryRef = z.infer<typeof RepositoryRef>;

const sha = z.string().min(7);

export const GitHubRepository = z.object({
  nodeId: NodeId,
  /** What GitHub's webhooks name the repository by. */
  databaseId: positive.optional(),
  fullName: GitHubFullName,
  private: z.boolean(),
  visibility: z.enum(["public", "private", "internal"]).optional(),
  defaultBranch: filled.optional(),
  description: z.string().nullable(),
  url: z.url(),
  archived: z.boolean(),
  updatedAt: IsoDateTime,
  pushedAt: IsoDateTime.nullable().optional(),
});
export type GitHubRepository = z.infer<typeof GitHubRepository>;

export const GitHubPullRequest = RepositoryRef.extend({
  nodeId: NodeId,
  number: positive,
  title: z.string(),
  /** Null, never absent: a description cleared on GitHub is cleared here. */
  body: z.string().nullable(),
  state: z.enum(["open", "closed", "merged"]),
  draft: z.boolean(),
  author: GitHubActor.nullable(),
  headRef: filled,
  baseRef: filled,
  headSha: sha.optional(),
  url: z.url(),
  createdAt: IsoDateTime,
  updatedAt: IsoDateTime,
  mergedAt: IsoDateTime.nullable(),
  closedAt: IsoDateTime.nullable(),
});
export type GitHubPullRequest = z.infer<typeof GitHubPullRequest>;

export const GitHubReview = RepositoryRef.extend({
  nodeId: NodeId,
  pullRequestNodeId: NodeId,
  pullRequestNumber: positive,
  state: z.enum(["approved", "changes_requested", "commented", "dismissed", "pending"]),
  body: z.string(),
  author: GitHubActor.nullable(),
  commitSha: sha.optional(),
  submittedAt: IsoDateTime,
  url: z.url().optional(),
});
export type GitHubReview = z.infer<typeof GitHubReview>;

export const GitHubCommit = RepositoryRef.extend({
  nodeId: NodeId,
  sha,
  message: z.string(),
  /** Null unless GitHub matched the e-mail address to an account. */
  author: GitHubActor.nullable(),
  authorName: z.string().optional(),
  authorEmail: z.string().optional(),
  committedAt: IsoDateTime,
  url: z.url(),
});
export type GitHubCommit = z.infer<typeof GitHubCommit>;
