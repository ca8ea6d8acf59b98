import { useCallback } from "react";
import { issueHref } from "../links/hrefs.ts";
import { useForgetTab } from "../tabs/use-forget-tab.ts";
import { announceIssueGone } from "./issue-gone.ts";

/** Takes away the tabs of issues that are deleted, and tells the window. */
export function useForgetIssues(): (ids: readonly string[]) => void {
  const forgetTab = useForgetTab();
  return useCallback(
    (ids) => {
      for (const entityId of ids) {
        forgetTab(issueHref({ entityId }));
        announceIssueGone(entityId);
      }
    },
    [forgetTab],
  );
}
