import { isDeepStrictEqual } from "node:util";
import {
  hostedWorkspaceOrg,
  localWorkspaceOrg,
  type ShellAuth,
  type ShellState,
} from "../../shared/shell-state.ts";

/** Whether the screens can stay: the same backend, sign-in and workspace. */
export function isSameSetting(current: ShellState, next: ShellState): boolean {
  return isDeepStrictEqual(settingOf(current), settingOf(next));
}

function settingOf(state: ShellState) {
  const { backend, apiUrl, ready, auth } = state;
  const orgs = [localWorkspaceOrg(state), hostedWorkspaceOrg(state)];
  return { backend, apiUrl, ready, orgs, identity: identityOf(auth) };
}

function identityOf(auth: ShellAuth): string {
  return auth.status === "signed-in" ? `user ${auth.user.id}` : auth.status;
}

/** The current state with the lists and names that moved, or nothing when none did. */
export function withLightChanges(current: ShellState, next: ShellState): ShellState | undefined {
  const changes = lightFieldsOf(next);
  return isDeepStrictEqual(lightFieldsOf(current), changes)
    ? undefined
    : { ...current, ...changes };
}

function lightFieldsOf(state: ShellState) {
  return {
    hostedAccount: state.hostedAccount,
    team: state.team,
    localTeam: state.localTeam,
    localTeams: state.localTeams,
    localWorkspace: state.localWorkspace,
    localPerTeam: state.localPerTeam,
    localRepositoryCounts: state.localRepositoryCounts,
    hostedWorkspaces: state.hostedWorkspaces,
    hostedWorkspace: state.hostedWorkspace,
    machine: state.machine,
  };
}
