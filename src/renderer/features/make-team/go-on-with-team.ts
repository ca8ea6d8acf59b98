import { useEffect, useSyncExternalStore } from "react";
import { useNavigate, useRoute, useShell } from "../../shell/shell-context.ts";
import { perTeamMode } from "../../workspace/local-workspaces.ts";

const listeners = new Set<() => void>();
let made: string | undefined;

/**
 * A new team may take over the whole window, with tabs of its own: the page that made it is gone then.
 * Undefined once somebody has gone on with it.
 */
export function noteMadeTeam(orgId: string | undefined): void {
  made = orgId;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Leads on to the next steps of a new team, in whatever the window shows of it. */
export function GoOnWithTeam() {
  const team = useSyncExternalStore(subscribe, () => made);
  const state = useShell();
  const { kind } = useRoute();
  const navigate = useNavigate();
  const isShown = !perTeamMode(state) || state.localWorkspace?.orgId === team;
  useEffect(() => {
    if (!team || !isShown) return;
    noteMadeTeam(undefined);
    navigate({ kind: "make-team", team }, { replace: kind === "make-team" });
  }, [team, isShown, kind, navigate]);
  return null;
}
