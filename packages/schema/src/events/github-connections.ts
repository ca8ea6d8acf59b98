import { z } from "zod";
import { GitHubFullName } from "../github.ts";
import { filled, inWorkspace, positive } from "./fields.ts";

/** Our GitHub App stands on an account, connected by a person who proved their login. */
export const GitHubInstallationPayload = z.object({
  ...inWorkspace,
  installationId: positive,
  account: z.object({ login: filled, type: filled }),
  /** GitHub's own words in these three. */
  repositorySelection: filled.optional(),
  setupAction: filled.optional(),
  contents: filled.optional(),
  connectedByLogin: filled,
});
export type GitHubInstallationPayload = z.infer<typeof GitHubInstallationPayload>;

const inRepository = { ...inWorkspace, fullName: GitHubFullName };
const nodeId = z.string().min(1).max(100).optional();

/** Only an operator's grant has no `repositoryId` and no `installationId`. */
export const GitHubRepositoryConnectedPayload = z.object({
  ...inRepository,
  repositoryId: positive.optional(),
  nodeId,
  installationId: positive.optional(),
  private: z.boolean().optional(),
  via: z.enum(["installation", "restored", "operator", "github"]),
  connectedByLogin: filled.optional(),
});
export type GitHubRepositoryConnectedPayload = z.infer<typeof GitHubRepositoryConnectedPayload>;

/** With `byGitHub`, adding the repository on GitHub again brings it back. */
export const GitHubRepositoryRemovedPayload = z.object({
  ...inRepository,
  reason: z.string().optional(),
  byGitHub: z.boolean().optional(),
  gitHubChange: z.enum(["removed", "deleted", "uninstalled"]).optional(),
});
export type GitHubRepositoryRemovedPayload = z.infer<typeof GitHubRepositoryRemovedPayload>;

export const GitHubRepositoryAddedPayload = z.object({
  ...inRepository,
  repositoryId: positive,
  nodeId,
  installationId: positive,
  private: z.boolean().optional(),
  addedByLogin: filled.optional(),
});
export type GitHubRepositoryAddedPayload = z.infer<typeof GitHubRepositoryAddedPayload>;

/** The latest mark holds; "none" also overrules what the repository's name suggests. */
export const GitHubRepositoryMark = z.enum(["default", "sample", "none"]);
export type GitHubRepositoryMark = z.infer<typeof GitHubRepositoryMark>;

export const GitHubRepositoryMarkedPayload = z.object({
  ...inRepository,
  mark: GitHubRepositoryMark,
});
export type GitHubRepositoryMarkedPayload = z.infer<typeof GitHubRepositoryMarkedPayload>;

export const GitHubRepositoryRenamedPayload = z.object({
  ...inRepository,
  /** The name until now. */
  from: GitHubFullName,
  repositoryId: positive,
  nodeId,
  installationId: positive.optional(),
  how: z.enum(["renamed", "transferred"]),
});
export type GitHubRepositoryRenamedPayload = z.infer<typeof GitHubRepositoryRenamedPayload>;
