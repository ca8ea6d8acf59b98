import { useEffect, useEffectEvent } from "react";

/** Any part of the window raises this event to begin an issue in the list on show. */
export const NEW_ISSUE_EVENT = "quillmere:new-issue";

export function useNewIssueEvent(begin: () => void): void {
  const run = useEffectEvent(begin);
  useEffect(() => {
    const listen = () => run();
    window.addEventListener(NEW_ISSUE_EVENT, listen);
    return () => window.removeEventListener(NEW_ISSUE_EVENT, listen);
  }, []);
}
