import { PERSONAL_WORKSPACE, type ShellState } from "../../shared/shell-state.ts";
import { hasLocalTeams, PERSONAL_NAME, perTeamMode, teamOfComputer } from "./local-workspaces.ts";

/** What is offered when a repository is turned on for Local. */
export interface RepositoryWorkspaceOptions {
  /** Personal first, then the Local teams. */
  options: { orgId: string; name: string }[];
  /** The one that is preselected; "" for none. */
  initial: string;
  /** Names the empty choice, where there is one. */
  unchosen?: string;
  /** What choosing a workspace changes for the other repositories. */
  note?: string;
}

/** Undefined without Local teams: there is nothing to ask then. */
export function repositoryWorkspaceOptions(
  state: ShellState,
): RepositoryWorkspaceOptions | undefined {
  if (!hasLocalTeams(state)) return undefined;
  const personal = { orgId: PERSONAL_WORKSPACE, name: PERSONAL_NAME };
  const options = [personal, ...state.localTeams.map(({ orgId, name }) => ({ orgId, name }))];
  if (perTeamMode(state)) {
    const shown = state.backend === "local" ? state.localWorkspace?.orgId : undefined;
    return { options, initial: shown ?? PERSONAL_WORKSPACE };
  }
  // Preselecting one would split Local into workspaces without anybody asking for it.
  const note = localWorkspaceOptIn(state);
  return { options, initial: "", unchosen: "Not chosen yet", note };
}

/** What choosing the first workspace of a repository means, while Local is still one place. */
export function localWorkspaceOptIn(state: ShellState): string | undefined {
  if (perTeamMode(state)) return undefined;
  const note =
    "Choosing a workspace for each repository gives each team its own workspace. Personal then stays on this Mac and no one else sees it.";
  const team = teamOfComputer(state)?.name.trim();
  return team ? `${note} Repositories you already turned on move to ${team}.` : note;
}
