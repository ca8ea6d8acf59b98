import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { KeyCap } from "@quillmere/ui/controls/key-cap.tsx";
import { KeyLegend } from "@quillmere/ui/controls/key-legend.tsx";
import { useNow } from "@quillmere/ui/format/time.tsx";
import { dispatchPrompt, draftIssuePrompt } from "@quillmere/ui/issues/issue-prompt.ts";
import { DEFAULT_ISSUE_STATE } from "@quillmere/ui/issues/issue-view-state.ts";
import { IssuesList } from "@quillmere/ui/issues/issues-list.tsx";
import { usePlatform } from "@quillmere/ui/keyboard/shortcut.tsx";
import { formatShortcut } from "@quillmere/ui/keyboard/shortcuts.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useCallback, useMemo } from "react";
import { attachedSessions } from "../../lib/attached-sessions.ts";
import { useIssueWrites } from "../../lib/issue-writes.ts";
import { openHref, useDesktopOpenEntries } from "../../lib/open-entries.ts";
import { useIssueSync } from "../../lib/use-issue-sync.ts";
import { useApi, useBridge, useNavigate, useShell } from "../../shell/shell-context.ts";
import styles from "./issues-screen.module.css";

const REFRESH = { pace: 30_000 };
const VIEWS = [
  { value: "active", label: "Active" },
  { value: "backlog", label: "Backlog" },
  { value: "all", label: "All" },
] as const;
const OPENING_STATE = { ...DEFAULT_ISSUE_STATE, show: "active" } as const;
const ALL = { includeArchived: true };
const NONE: never[] = [];

/** The issues of the workspace. */
export default function IssuesScreen() {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const { backend } = useShell();
  const now = useNow();
  const writes = useIssueWrites();
  const openEntries = useDesktopOpenEntries();

  const issues = useScreenData(() => api.query("issues.list", {}), "issues", REFRESH);
  const { data: sessions = NONE } = useScreenData(
    () => attachedSessions(api),
    "issues:sessions",
    REFRESH,
  );
  const { data: people = NONE } = useScreenData(() => api.query("principals.list"), "principals");
  const { data: projects = NONE } = useScreenData(
    () => api.query("projects.list", ALL),
    "projects:all",
  );
  const { data: teams = NONE } = useScreenData(() => api.query("teams.list", ALL), "teams:all");
  const places = useMemo(() => ({ people, projects, teams }), [people, projects, teams]);
  const { reload } = issues;
  useIssueSync(reload);

  const dispatch = useCallback(
    (chosen: readonly IssueRow[]) => {
      const only = chosen.length === 1 ? chosen[0] : undefined;
      if (only?.kind === "item") {
        navigate({ kind: "new", prompt: draftIssuePrompt(only), issue: only.entityId });
      } else navigate({ kind: "new", prompt: dispatchPrompt(chosen) });
    },
    [navigate],
  );
  return (
    <div className={styles.screen}>
      {!issues.data && <ScreenHeader title="Issues" />}
      <ScreenData from={issues} testId="issues" what="Could not load issues.">
        {(payload) => (
          <IssuesList
            {...{ payload, sessions, places, now, writes, openEntries }}
            initialState={OPENING_STATE}
            views={VIEWS}
            noIssues={{
              title: "No issues yet",
              body:
                backend === "local"
                  ? "Create one with C."
                  : "Create one with C, or connect Linear to bring yours in.",
            }}
            onChanged={() => void reload()}
            onDispatch={dispatch}
            onOpen={(href, options) => openHref(href, { navigate, bridge }, options)}
            footer={<Legend />}
          />
        )}
      </ScreenData>
    </div>
  );
}

const KEYS = [
  { keys: ["J", "K"], what: "move" },
  { keys: ["enter"], what: "open" },
  { keys: ["mod+enter"], what: "new tab" },
  { keys: ["X"], what: "select" },
  { keys: ["S"], what: "status" },
  { keys: ["A"], what: "assign" },
  { keys: ["D"], what: "start a session" },
];

function Legend() {
  const platform = usePlatform();
  const entries = KEYS.map(({ keys, what }) => ({
    keys: keys.map((combo) => formatShortcut(combo, platform)),
    what,
  }));
  return (
    <KeyLegend entries={entries}>
      <KeyCap combo="mod+/" /> all shortcuts
    </KeyLegend>
  );
}
