import {
  localWorkspaceOrg,
  PERSONAL_WORKSPACE,
  type ShellState,
} from "../../../shared/shell-state.ts";
import { hasLocalTeams, PERSONAL_NAME, perTeamMode } from "../../workspace/local-workspaces.ts";

export interface EmptyWorkspace {
  /** A team's org id, or "personal". */
  key: string;
  name: string;
}

/** The Local workspace on show, if no repository saves to it. Where Local is one place, there is none. */
export function emptyLocalWorkspace(state: ShellState): EmptyWorkspace | undefined {
  if (state.backend !== "local" || !perTeamMode(state) || !hasLocalTeams(state)) return undefined;
  const key = localWorkspaceOrg(state) ?? PERSONAL_WORKSPACE;
  if (state.localRepositoryCounts[key]) return undefined;
  return { key, name: state.localWorkspace?.name ?? PERSONAL_NAME };
}
