import { useEffect, useSyncExternalStore } from "react";
import { goOnAt, onwardNow, subscribeOnward } from "../../lib/go-on.ts";
import { useNavigate, useRoute, useShell } from "../../shell/shell-context.ts";
import { perTeamMode } from "../../workspace/local-workspaces.ts";

/** Leads back to what a person was doing when their own choice gave the window another workspace. */
export function GoOn() {
  const onward = useSyncExternalStore(subscribeOnward, onwardNow);
  const state = useShell();
  const { kind } = useRoute();
  const navigate = useNavigate();
  const workspace = onward?.workspace;
  const isShown = !workspace || !perTeamMode(state) || state.localWorkspace?.orgId === workspace;
  useEffect(() => {
    if (!onward || !isShown) return;
    goOnAt(undefined);
    navigate(onward.route, { replace: kind === onward.route.kind });
  }, [onward, isShown, kind, navigate]);
  return null;
}
