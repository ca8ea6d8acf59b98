import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { useNow } from "@quillmere/ui/format/time.tsx";
import { IssueKeysLegend } from "@quillmere/ui/issues/issue-keys-legend.tsx";
import { dispatchPrompt, draftIssuePrompt } from "@quillmere/ui/issues/issue-prompt.ts";
import { slowerAtRest } from "@quillmere/ui/live/rest.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useCallback, useMemo } from "react";
import { draftsKey } from "../../shared/shell-state.ts";
import { openHref, useDesktopOpenEntries } from "../lib/open-entries.ts";
import { attachedSessions } from "../sessions/attached-sessions.ts";
import type { NavigateOptions } from "../shell/navigation.ts";
import { useApi, useBridge, useNavigate, useShell } from "../shell/shell-context.ts";
import { useIssueWrites } from "./issue-writes.ts";

/** How often lists of issues are read. */
export const ISSUES_REFRESH = { pace: slowerAtRest<unknown>(30_000) };
const ALL = { includeArchived: true };
const NONE: never[] = [];

/** What every list of issues in this window needs beside its issues. */
export function useIssuesHost() {
  const api = useApi();
  const bridge = useBridge();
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

  const onDispatch = useCallback(
    (chosen: readonly IssueRow[]) => {
      const only = chosen.length === 1 ? chosen[0] : undefined;
      if (only?.kind === "item") {
        navigate({ kind: "new", prompt: draftIssuePrompt(only), issue: only.entityId });
      } else navigate({ kind: "new", prompt: dispatchPrompt(chosen) });
    },
    [navigate],
  );
  return {
    sessions,
    places: useMemo(() => ({ people, projects, teams }), [people, projects, teams]),
    now: useNow(),
    writes: useIssueWrites(),
    openEntries: useDesktopOpenEntries(),
    onOpen: (href: string, options?: NavigateOptions) =>
      openHref(href, { navigate, bridge }, options),
    onDispatch,
    draftKey: draftsKey(useShell()),
    footer: <IssueKeysLegend />,
  };
}
