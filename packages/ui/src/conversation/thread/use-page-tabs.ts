import { useCallback, useState } from "react";
import { useShellCommand } from "../../keyboard/shell-command.ts";
import type { FileTarget } from "../../session/changes/open-files.ts";
import type { SessionPageView } from "./page-views.ts";

interface ShownPart {
  tab: SessionPageView;
  openAt?: FileTarget;
}

/** Which part of a session's page is shown. */
export function usePageTabs() {
  const [{ tab, openAt }, setPart] = useState<ShownPart>({ tab: "conversation" });
  const showTab = (shown: SessionPageView) => setPart({ tab: shown });
  useShellCommand("toggle-changes", () => showTab(tab === "changes" ? "conversation" : "changes"));
  const showChanges = useCallback(
    (path?: string) =>
      setPart({ tab: "changes", openAt: path === undefined ? undefined : { path } }),
    [],
  );
  return { tab, openAt, showTab, showChanges };
}
