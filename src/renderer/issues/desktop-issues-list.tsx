import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { useNow } from "@quillmere/ui/format/time.tsx";
import { IssueKeysLegend } from "@quillmere/ui/issues/issue-keys-legend.tsx";
import { dispatchPrompt, draftIssuePrompt } from "@quillmere/ui/issues/issue-prompt.ts";
import { IssuesList, type IssuesListProps } from "@quillmere/ui/issues/issues-list.tsx";
import { slowerAtRest } from "@quillmere/ui/live/rest.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useCallback, useMemo } from "react";
import { shellWorkspaceKey } from "../../shared/workspace-keys.ts";
import { attachedSessions } from "../sessions/attached-sessions.ts";
import { useApi, useNavigate, useShell } from "../shell/shell-context.ts";
import { DesktopIssuesHost } from "./desktop-issues-host.tsx";
import { useIssueWrites } from "./issue-writes.ts";

/** How often lists of issues are read. */
export const ISSUES_REFRESH = { pace: slowerAtRest<unknown>(30_000) };
const ALL = { includeArchived: true };
const NONE: never[] = [];

type GivenProps = Omit<IssuesListProps, "sessions" | "places" | "now" | "writes" | "draftKey">;

/** A list of issues as all screens of this window have it. */
export function DesktopIssuesList(props: GivenProps) {
  const api = useApi();
  const navigate = useNavigate();
  const { data: sessions = NONE } = useScreenData(
    () => attachedSessions(api),
    "issues:sessions",
    ISSUES_REFRESH,
  );
  const { data: people = NONE } = useScreenData(() => api.query("principals.list"), "principals");
  const { data: projects = NONE } = useScreenData(
    () => api.query("projects.list", ALL),
    "projects:all",
  );
  const { data: teams = NONE } = useScreenData(() => api.query("teams.list", ALL), "teams:all");

  const startOn = useCallback(
    (chosen: readonly IssueRow[]) => {
      const only = chosen.length === 1 ? chosen[0] : undefined;
      if (only?.kind === "item") {
        navigate({ kind: "new", prompt: draftIssuePrompt(only), issue: only.entityId });
      } else navigate({ kind: "new", prompt: dispatchPrompt(chosen) });
    },
    [navigate],
  );
  return (
    <DesktopIssuesHost>
      <IssuesList
        sessions={sessions}
        places={useMemo(() => ({ people, projects, teams }), [people, projects, teams])}
        now={useNow()}
        writes={useIssueWrites()}
        draftKey={shellWorkspaceKey(useShell())}
        onDispatch={startOn}
        dispatchLabel="Start a session"
        muteAgentMarks
        filterKey
        showLayoutSwitch={false}
        footer={<IssueKeysLegend />}
        {...props}
      />
    </DesktopIssuesHost>
  );
}
