import type { SessionDetail } from "@quillmere/schema/procedures/session-records.ts";
import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import { sessionName } from "@quillmere/ui/session/session-name.ts";
import type { SessionRename } from "@quillmere/ui/session/session-title.tsx";
import { useState } from "react";
import { useApi, useTabTitle } from "../../shell/shell-context.ts";

/** What a session is called, on its page and on its tab, and how the person names it. */
export function useSessionTitle(
  { sessionId, agent, ...head }: SessionHead,
  facts: SessionDetail | undefined,
): { title: string; rename: SessionRename } {
  const api = useApi();
  const [given, setGiven] = useState<string>();
  const attributes = facts ? facts.session.attributes : { name: head.name };
  const automatic = sessionName(undefined, facts?.distillate, head.title);
  const title = given ?? sessionName(attributes, facts?.distillate, head.title);
  useTabTitle({ title, agent: agent ?? undefined });
  return {
    title,
    rename: {
      named: given ? given !== automatic : Boolean(attributes?.name?.trim()),
      automatic,
      draftKey: `session-name:${sessionId}`,
      rename: (name) => api.mutate("sessions.rename", { sessionId, name }),
      onRenamed: setGiven,
    },
  };
}
