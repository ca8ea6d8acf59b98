import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { useEffect, useRef } from "react";
import { hrefFor } from "../../../shared/routes.ts";
import { useSessions } from "../../sessions/sessions.ts";
import { keyOf } from "../../shell/navigation.ts";

/**
 * Names the tab of a session that was opened in the background, and of one that has another name now,
 * given here or elsewhere. Draws nothing.
 */
export function SessionTabTitles() {
  const { sessions } = useSessions();
  const { state, setMeta } = useTabs() ?? {};
  const tabs = state?.tabs;
  const named = useRef(new Map<string, string>());
  useEffect(() => {
    const before = named.current;
    named.current = new Map(sessions.map(({ id, title }) => [id, title]));
    for (const { id, title, agent } of sessions) {
      const key = keyOf(hrefFor({ kind: "session", id }));
      const tab = tabs?.find((one) => one.key === key);
      // A page names its own tab better than the list does, until the name changes.
      const isStale = !tab?.title || (before.get(id) ?? title) !== title;
      if (tab && isStale) setMeta?.(tab.key, { title, agent: agent ?? undefined });
    }
  }, [sessions, tabs, setMeta]);
  return null;
}
