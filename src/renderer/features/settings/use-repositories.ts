import type { RepositorySetup } from "@quillmere/ui/setup/inputs.ts";
import { useMemo } from "react";
import { PERSONAL_WORKSPACE } from "../../../shared/shell-state.ts";
import { goOnAfterFirstChoice } from "../../lib/use-local-checklist.ts";
import { useBridge, useRoute, useShell } from "../../shell/shell-context.ts";
import { perTeamMode, teamOfComputer } from "../../workspace/local-workspaces.ts";
import { repositorySetup } from "../setup/repositories.ts";

const SEPARATE_NOW =
  "Saved from now on. Each team has its own workspace now, and Personal stays on this Mac.";

/** This computer's repositories. The window follows the first one that gets a workspace of its own. */
export function useRepositories(): RepositorySetup {
  const bridge = useBridge();
  const state = useShell();
  const route = useRoute();
  const isOnePlace = !perTeamMode(state);
  const shared = teamOfComputer(state)?.orgId ?? null;
  return useMemo(() => {
    const repositories = repositorySetup(bridge);
    if (!isOnePlace) return repositories;
    return {
      ...repositories,
      async enable(...asked) {
        const result = await repositories.enable(...asked);
        const first = asked[0].repositories.find(({ workspace }) => workspace);
        if (!result.ok || !first?.workspace) return result;
        const isTeam = first.workspace !== PERSONAL_WORKSPACE;
        await bridge.shell.switchLocalWorkspace(isTeam ? first.workspace : shared);
        const answer = { ok: true, message: SEPARATE_NOW };
        goOnAfterFirstChoice(route, { path: first.path, answer });
        return result;
      },
    };
  }, [bridge, isOnePlace, shared, route]);
}
