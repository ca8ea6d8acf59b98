import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { z } from "zod";
import type { ReadContext } from "../read-context.ts";
import { listIssues } from "../read-models/issue-rows.ts";

const MOST_READ = 2000;

export const ListIssuesInput = z.object({
  statusGroup: z.enum(["open", "doing", "done"]).optional(),
  /** "none", "me" or a principal id. */
  assignee: z.string().optional(),
  limit: z.int().min(1).max(MOST_READ).default(50),
});

/** Issues as the caller may read them, the newest activity first. */
export function listSomeIssues(
  context: ReadContext,
  { statusGroup, assignee, limit }: z.output<typeof ListIssuesInput>,
): { issues: IssueRow[] } {
  const wanted = assignee === "me" ? context.caller.principalId : assignee;
  const { issues } = listIssues(context, { limit: MOST_READ });
  const found = issues.filter(
    (issue) =>
      (!statusGroup || issue.statusGroup === statusGroup) &&
      (!wanted || (issue.assignee?.id ?? "none") === wanted),
  );
  return { issues: found.slice(0, limit) };
}
