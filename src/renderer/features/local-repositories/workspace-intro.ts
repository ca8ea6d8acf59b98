import { PERSONAL_WORKSPACE, type ShellState } from "../../../shared/shell-state.ts";
import { PERSONAL_NAME, perTeamMode } from "../../workspace/local-workspaces.ts";

/** What to do first in the workspace that the screen was opened for; nothing when it has repositories. */
export function workspaceIntro(state: ShellState, workspace?: string): string | undefined {
  const isPersonal = workspace === PERSONAL_WORKSPACE;
  const name = isPersonal
    ? PERSONAL_NAME
    : state.localTeams.find(({ orgId }) => orgId === workspace)?.name;
  if (!workspace || !name) return undefined;
  if (perTeamMode(state)) {
    if ((state.localRepositoryCounts[workspace] ?? 0) > 0) return undefined;
    return `${name} has no repositories yet. Tick ${name} for a repository below to add it.`;
  }
  if (isPersonal) return undefined;
  return `${name} is empty until a repository is added to it. Tick ${name} for a repository below to add it. Until then, everything on Local shows in one place on this Mac.`;
}
