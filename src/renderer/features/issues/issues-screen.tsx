import { DEFAULT_ISSUE_STATE } from "@quillmere/ui/issues/issue-view-state.ts";
import { leaveShellCommand } from "@quillmere/ui/keyboard/shell-command.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useEffect } from "react";
import { DesktopIssuesList, ISSUES_REFRESH } from "../../issues/desktop-issues-list.tsx";
import { useIssueSync } from "../../issues/use-issue-sync.ts";
import { useApi, useShell } from "../../shell/shell-context.ts";
import styles from "./issues-screen.module.css";

const VIEWS = ["active", "backlog", "all"] as const;
const VIEW_LABELS = { all: "All" };
const OPENING_STATE = { ...DEFAULT_ISSUE_STATE, show: "active" } as const;

/** The issues of the workspace. */
export default function IssuesScreen() {
  const api = useApi();
  const { backend } = useShell();
  const issues = useScreenData(() => api.query("issues.list", {}), "issues", ISSUES_REFRESH);
  const { reload } = issues;
  useIssueSync(reload);
  // A list that never came must not begin an issue elsewhere.
  useEffect(() => () => leaveShellCommand(undefined), []);
  return (
    <div className={styles.screen}>
      {!issues.data && <ScreenHeader title="Issues" />}
      <ScreenData from={issues} testId="issues" what="Could not load issues.">
        {(payload) => (
          <DesktopIssuesList
            payload={payload}
            initialState={OPENING_STATE}
            views={VIEWS}
            viewLabels={VIEW_LABELS}
            noIssues={{
              title: "No issues yet",
              body:
                backend === "local"
                  ? "Create one with C."
                  : "Create one with C, or connect Linear to bring yours in.",
            }}
            onChanged={() => void reload()}
          />
        )}
      </ScreenData>
    </div>
  );
}
