import { EmptyWorkspaceBanner } from "@quillmere/ui/home/empty-workspace.tsx";
import { FirstSession } from "@quillmere/ui/home/first-session.tsx";
import { useNavigate, useShell } from "../../shell/shell-context.ts";
import { emptyLocalWorkspace } from "./empty-workspace.ts";
import type { FirstSessionState } from "./use-first-session.ts";

/** What a new person or an empty workspace does next. */
export function HomeBanner({ first, now }: { first?: FirstSessionState; now: number }) {
  const navigate = useNavigate();
  const empty = emptyLocalWorkspace(useShell());
  if (first) {
    const { outcome, session, dismiss } = first;
    return (
      <FirstSession
        session={session}
        earlier={outcome.imported}
        repository={outcome.repositories[0]}
        now={now}
        onOpen={(id) => {
          dismiss();
          navigate({ kind: "session", id });
        }}
        onSearch={() => navigate({ kind: "sessions" })}
        onDismiss={dismiss}
        onNewSession={() => navigate({ kind: "new" })}
        onAddRepository={() => navigate({ kind: "settings", section: "this-mac" })}
      />
    );
  }
  if (!empty) return null;
  const add = () => navigate({ kind: "local-repositories", workspace: empty.key });
  return <EmptyWorkspaceBanner name={empty.name} onAdd={add} />;
}
