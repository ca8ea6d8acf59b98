import { localWorkspaceOrg } from "../../shared/shell-state.ts";
import type { App } from "../app.ts";
import type { ShellIpcDeps } from "../shell/channels/shell-ipc-deps.ts";
import { LocalTeamService } from "../teams/local-team-service.ts";
import { TeamKeysService } from "../teams/team-keys-service.ts";

export function teamServices({ launch, cli, controller }: App): ShellIpcDeps["team"] {
  const { env } = launch;
  const keys = new TeamKeysService({ cli: cli.localCli, env });
  const teams = new LocalTeamService({
    cli: cli.localCli,
    env,
    selected: () => {
      const state = controller.getState();
      return state.localPerTeam ? localWorkspaceOrg(state) : undefined;
    },
    select: (orgId) => void controller.switchLocalWorkspace(orgId),
    onChange: () => void controller.refresh(),
  });
  return {
    keys: () => keys.keys(),
    createKey: (id) => keys.create(id),
    addKey: (key, path) => keys.add(key, path),
    useKey: (path, id) => keys.use(path, id),
    localTeam: {
      view: (fresh) => (fresh ? teams.fresh() : teams.view()),
      create: (name) => teams.create(name),
      rename: (name) => teams.rename(name),
      use: (orgId) => teams.use(orgId),
      invite: (email) => teams.invite(email),
      invitations: () => teams.invitations(),
      revoke: (id) => teams.revoke(id),
      members: () => teams.members(),
      invited: () => teams.invited(),
      accept: (id) => teams.accept(id),
    },
  };
}
