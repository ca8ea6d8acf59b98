import type { IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import type { EmptyWords } from "@quillmere/ui/issues/empty-words.ts";
import { DEFAULT_VIEWS, type IssueViewState } from "@quillmere/ui/issues/issue-view-state.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useMemo } from "react";
import { DesktopIssuesList } from "../issues/desktop-issues-list.tsx";
import { useIssueSync } from "../issues/use-issue-sync.ts";
import { useApi } from "../shell/shell-context.ts";

export interface ObjectIssuesListProps {
  /** What an object's own read leaves out is filled in. */
  payload: Pick<IssuesPayload, "issues" | "truncated"> & Partial<IssuesPayload>;
  title?: string;
  /** New issues land in this project. */
  scope?: { projectEntityId: string };
  /** New issues land on this team. */
  newIssueTeam?: string;
  initialState?: IssueViewState;
  noIssues: EmptyWords;
  /** The same function for as long as the object is shown. */
  onChanged: () => void;
}

/** The issues of a project, a team or a saved view. */
export function ObjectIssuesList(props: ObjectIssuesListProps) {
  const { payload: given, onChanged, ...rest } = props;
  const api = useApi();
  const { data: me } = useScreenData(() => api.query("principals.me"), "principals:me");
  useIssueSync(onChanged);
  const payload = {
    unresolved: { count: 0, sample: [] },
    identity: { principalId: me?.principalId ?? "", unmerged: [] },
    ...given,
  };
  const saved = rest.initialState?.show ?? "all";
  // A view may be saved from a list that offers others.
  const views = useMemo(() => [...new Set([...DEFAULT_VIEWS, saved])], [saved]);
  return (
    <DesktopIssuesList {...rest} isPart views={views} payload={payload} onChanged={onChanged} />
  );
}
