import { useIssueGone } from "@quillmere/ui/issues/issue-gone.ts";
import { keptStorage } from "@quillmere/ui/live/kept-storage.ts";
import { activeTab } from "@quillmere/ui/tabs/tab-set.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { useEffect, useState } from "react";
import { shellWorkspaceKey } from "../../../shared/workspace-keys.ts";
import { useRoute, useShell } from "../../shell/shell-context.ts";
import { pushRecent, type Recent, readRecents, writeRecents } from "./recents.ts";

/** The sessions and issues on show lately, the latest first. Kept for each workspace. */
export function useRecents(): readonly Recent[] {
  const workspace = shellWorkspaceKey(useShell());
  const route = useRoute();
  const tabs = useTabs();
  const active = tabs && activeTab(tabs.state);
  const label = active?.title || active?.idText || ("id" in route ? route.id : "");
  const [recents, setRecents] = useState(() => readRecents(keptStorage, workspace));

  useEffect(() => {
    const last = readRecents(keptStorage, workspace);
    const next = pushRecent(last, route, label);
    if (JSON.stringify(next) !== JSON.stringify(last)) writeRecents(keptStorage, workspace, next);
    setRecents(next);
  }, [workspace, route, label]);

  useIssueGone((entityId) => {
    const left = readRecents(keptStorage, workspace).filter(({ route: { id } }) => id !== entityId);
    writeRecents(keptStorage, workspace, left);
    setRecents(left);
  });
  return recents;
}
