import {
  IssueShareHome,
  IssueSharePrincipal,
  IssueShareTeam,
} from "@quillmere/schema/issue-share.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";

const SharedIssueSummary = z.object({
  itemId: z.guid(),
  /** Changes whenever the person does something to the issue. */
  version: z.string(),
  /** The person made the issue; else they only worked on it. */
  isMade: z.boolean(),
});
export type SharedIssueSummary = z.infer<typeof SharedIssueSummary>;

/** The sealed `index` of what a person did to issues. */
export const SharedIssuesIndex = z.object({
  v: z.literal(1),
  by: z.string().min(1).max(200),
  /** Where it belongs, by `repositoryName`: it could have been copied to another git host. */
  repository: z.string(),
  home: IssueShareHome,
  principals: z.array(IssueSharePrincipal),
  team: IssueShareTeam.optional(),
  /** What happened to the issues' projects, and the keys that the person declared. */
  events: z.array(z.unknown()),
  issues: understoodList(SharedIssueSummary),
});
export type SharedIssuesIndex = z.infer<typeof SharedIssuesIndex>;

/** A sealed item: what the person did to one issue, as their log holds it. */
export const SharedIssue = z.object({ v: z.literal(1), events: z.array(z.unknown()) });
export type SharedIssue = z.infer<typeof SharedIssue>;
