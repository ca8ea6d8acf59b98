import { useCallback } from "react";
import { issueHref } from "../links/hrefs.ts";
import { classifyHref } from "../tabs/tab-kinds.ts";
import { useTabs } from "../tabs/tabs-provider.tsx";
import { announceIssueGone } from "./issue-gone.ts";

/** Takes away the tabs of issues that are deleted, and tells the window. */
export function useForgetIssues(): (ids: readonly string[]) => void {
  const forget = useTabs()?.forget;
  return useCallback(
    (ids) => {
      for (const entityId of ids) {
        const key = classifyHref(issueHref({ entityId }))?.key;
        if (key) forget?.(key);
        announceIssueGone(entityId);
      }
    },
    [forget],
  );
}
