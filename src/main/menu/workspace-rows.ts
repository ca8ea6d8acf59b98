import { localWorkspaceOrg, type ShellState } from "../../shared/shell-state.ts";

/** A workspace as the menu lists it; `orgId` is null for Personal and the sign-in's own. */
export interface WorkspaceRow {
  orgId: string | null;
  name: string;
  checked: boolean;
}

/** Personal and the Local teams; none when this computer has one Local workspace only. */
export function localRows(state: ShellState): WorkspaceRow[] {
  const { backend, localPerTeam, localTeams } = state;
  if (!localPerTeam || localTeams.length === 0) return [];
  const shown = localWorkspaceOrg(state);
  return [{ orgId: null, name: "Personal" }, ...localTeams].map(({ orgId, name }) => ({
    orgId,
    name,
    checked: backend === "local" && orgId === shown,
  }));
}

/** The person's hosted workspaces; none while the sign-in's own is the only one. */
export function hostedRows({
  backend,
  hostedWorkspace,
  hostedWorkspaces,
}: ShellState): WorkspaceRow[] {
  if (hostedWorkspaces.every(({ signIn }) => signIn)) return [];
  return hostedWorkspaces.map(({ orgId, name, signIn }) => ({
    orgId: signIn ? null : orgId,
    name,
    checked: backend === "hosted" && (hostedWorkspace ? hostedWorkspace.orgId === orgId : signIn),
  }));
}
