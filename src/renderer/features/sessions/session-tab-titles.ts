import type { SidebarSession } from "@quillmere/ui/sessions/sidebar-session.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { useEffect, useRef } from "react";
import { hrefFor } from "../../../shared/routes.ts";
import { useSessions } from "../../lib/sessions.ts";
import { keyOf } from "../../shell/navigation.ts";

/** A session that is named anew, here or elsewhere, is so in its tab too. Draws nothing. */
export function SessionTabTitles() {
  const { sessions } = useSessions();
  const setMeta = useTabs()?.setMeta;
  const named = useRef(new Map<string, string>());
  useEffect(() => {
    const before = named.current;
    named.current = new Map(sessions.map(({ id, title }) => [id, title]));
    // A page names its own tab better than the list does, until the name changes.
    const isNew = ({ id, title }: SidebarSession) => (before.get(id) ?? title) !== title;
    for (const { id, title, agent } of sessions.filter(isNew)) {
      const key = keyOf(hrefFor({ kind: "session", id }));
      if (key) setMeta?.(key, { title, agent: agent ?? undefined });
    }
  }, [sessions, setMeta]);
  return null;
}
