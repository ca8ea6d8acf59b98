import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { runOfIssue } from "../session-state/issue-run.ts";
import type { RunState } from "../session-state/run-state.ts";
import {
  type IssueFilters,
  type IssueView,
  type IssueViewState,
  NO_PROJECT,
} from "./issue-view-state.ts";

export const isActiveIssue = ({ statusCategory }: Pick<IssueRow, "statusCategory">): boolean =>
  statusCategory !== "done" && statusCategory !== "canceled";

/** The issues of a view. `isRunning` says whether an agent works on one now. */
export function applyView(
  issues: readonly IssueRow[],
  view: IssueView,
  me: string,
  isRunning: (issue: IssueRow) => boolean = () => false,
): readonly IssueRow[] {
  switch (view) {
    case "all":
      return issues;
    case "agents":
      return issues.filter(isRunning);
    case "assigned":
      return issues.filter(({ assignee }) => assignee?.id === me);
    case "active":
      return issues.filter((issue) => isActiveIssue(issue) && issue.statusCategory !== "backlog");
    case "backlog":
      return issues.filter(({ statusCategory }) => statusCategory === "backlog");
  }
}

export const isFiltered = ({ assignee, run, project }: IssueFilters): boolean =>
  assignee !== "any" || run !== "any" || project !== null;

/** `runOf` gives the state of an issue's run; an issue without sessions has none. */
export function applyFilters(
  issues: readonly IssueRow[],
  filters: IssueFilters,
  runOf: (issue: IssueRow) => RunState | undefined,
): readonly IssueRow[] {
  if (!isFiltered(filters)) return issues;
  const { assignee, run, project } = filters;
  const projectId = project === NO_PROJECT ? null : project;
  return issues.filter(
    (issue) =>
      (assignee === "any" || issue.assignee?.kind === assignee) &&
      (run === "any" || runOf(issue) === run) &&
      (project === null || issue.projectEntityId === projectId),
  );
}

/** Every issue with the words in its ref, title, status, assignee's name or one of its labels. */
export function applyQuery(issues: readonly IssueRow[], query: string): readonly IssueRow[] {
  const words = query.trim().toLowerCase();
  if (words === "") return issues;
  const holds = (text: string | null | undefined) => text?.toLowerCase().includes(words) ?? false;
  return issues.filter(
    ({ ref, title, labels, assignee, status }) =>
      holds(ref) || holds(title) || labels.some(holds) || holds(assignee?.name) || holds(status),
  );
}

/** What a list shows of its issues. */
export function shownIssues(
  issues: readonly IssueRow[],
  state: IssueViewState,
  me: string,
  runs: ReadonlyMap<string, { state: RunState }>,
): readonly IssueRow[] {
  const runOf = (issue: IssueRow) => runOfIssue(runs, issue)?.state;
  const inView = applyView(issues, state.show, me, (issue) => runOf(issue) === "running");
  return applyQuery(applyFilters(inView, state, runOf), state.q);
}
