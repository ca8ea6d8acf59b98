import type { AgentRow } from "@quillmere/schema/procedures/agents.ts";
import { sessionHref } from "@quillmere/ui/links/hrefs.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { HeadedPage } from "@quillmere/ui/screen/headed-page.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { SettingsAgentRows } from "@quillmere/ui/settings/agent-roster.tsx";
import { openHref } from "../../lib/open-entries.ts";
import { useApi, useBridge, useNavigate, useShell } from "../../shell/shell-context.ts";

const NONE: AgentRow[] = [];

/** The harnesses that were seen at work, each with its newest sessions. */
export default function AgentsScreen() {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const isLocal = useShell().backend === "local";
  const agents = useScreenData(() => api.query("agents.list"), "agents");
  const newest = new Map(
    (agents.data ?? NONE).flatMap(({ entityId, recentSessions: [session] }) =>
      session ? [[entityId, session]] : [],
    ),
  );
  const { focusedId } = useListKeys([...newest.keys()], (id, how) => {
    const session = newest.get(id);
    if (session) openHref(sessionHref(session), { navigate, bridge }, how);
  });
  useScrollFocused(focusedId);
  return (
    <HeadedPage
      header={
        <ScreenHeader
          place="agents"
          title="Agents"
          detail={isLocal ? "Harnesses on this Mac" : "Every agent seen working in this workspace"}
        />
      }
    >
      <ScreenData
        from={agents}
        testId="agents"
        what="Could not load agents."
        empty={({ length }) =>
          length > 0
            ? undefined
            : {
                sentence: isLocal
                  ? "No agent has run on this Mac yet. Each harness appears here after its first session, with every session it has run."
                  : "No agents seen yet. Each one appears here the first time it works in this workspace, with every session it has run.",
                action: { label: "Start a session", onClick: () => navigate({ kind: "new" }) },
              }
        }
      >
        {(rows) => <SettingsAgentRows agents={rows} focusedId={focusedId} muteAgentMarks />}
      </ScreenData>
    </HeadedPage>
  );
}
