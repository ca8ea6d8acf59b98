import { GitHubPanel } from "@quillmere/ui/settings/github-panel.tsx";
import { CONNECT_REFUSALS } from "@quillmere/ui/settings/github-words.ts";
import { NOT_CONNECTED } from "@quillmere/ui/settings/test-github.ts";
import { TrackersPanel } from "@quillmere/ui/settings/trackers-panel.tsx";
import { Welcome } from "@quillmere/ui/setup/welcome.tsx";
import { Group } from "./group.tsx";

const ignore = () => undefined;
const done = async () => ({ ok: true, data: null }) as const;

/** What is told where the web app comes back from a connection, and where Local cannot run. */
export function Connections() {
  return (
    <>
      <Group title="Back from GitHub, and from a tracker" wide>
        <GitHubPanel
          status={NOT_CONNECTED}
          now={0}
          params={{ github: "connected" }}
          onMark={done}
          onRemove={done}
          onRestore={done}
        />
        <TrackersPanel
          entries={[]}
          now={0}
          banner={{ tone: "error", text: CONNECT_REFUSALS.github_unreachable }}
          onConnect={done}
          onResync={done}
          onDisconnect={done}
          onMove={async () => ({ ok: true, data: { results: [], moved: 0 } })}
        />
      </Group>
      <Group title="A computer without Local" wide>
        <div style={{ height: 480 }}>
          <Welcome
            hostedAvailable={false}
            localUnavailable="Local does not run on this system."
            platform="linux"
            onTelemetry={ignore}
            onOpenExternal={ignore}
            onLocal={async () => ({ ok: true })}
            onCloud={ignore}
          />
        </div>
      </Group>
    </>
  );
}
