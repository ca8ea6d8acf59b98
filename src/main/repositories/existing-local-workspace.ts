import { localRootOf } from "@quillmere/api-client/local-routes.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { RepositoryChoice, WorkspaceOption } from "@quillmere/schema/bridge/repositories.ts";
import { localRepositories } from "./local-memberships.ts";
import { PERSONAL_OPTION, singleMode } from "./local-view.ts";

/**
 * The Local workspace that a repository saves to already; none for one that was never on for Local.
 * Only that one may be given the workspace in view: any other would move, with its last 30 days.
 * Throws when nobody can tell.
 */
export function existingLocalWorkspace(
  path: string,
  env: Environment,
): WorkspaceOption | undefined {
  const { teams, repositories } = readLocalWorkspaces(env);
  // A worktree belongs to its repository.
  const root = localRootOf(path);
  const assignment = repositories[root] ?? repositories[path];
  if (assignment) {
    const { orgId } = assignment;
    if (orgId === null) return PERSONAL_OPTION;
    return { orgId, name: teams.find((team) => team.orgId === orgId)?.name || orgId };
  }
  if (singleMode(env)) return undefined;
  const isOn = localRepositories(env).some((known) => known.path === path || known.path === root);
  return isOn ? PERSONAL_OPTION : undefined;
}

/** Picked or suggested repositories begin where they save already. */
export function withExistingLocalWorkspaces<Choice extends RepositoryChoice>(
  choices: Choice[],
  env: Environment,
): Choice[] {
  return choices.map((choice) => {
    const workspace = choice.error === null ? workspaceIfKnown(choice.path, env) : undefined;
    if (!workspace) return choice;
    return { ...choice, localWorkspace: workspace.orgId, localWorkspaceName: workspace.name };
  });
}

function workspaceIfKnown(path: string, env: Environment): WorkspaceOption | undefined {
  try {
    return existingLocalWorkspace(path, env);
  } catch {
    return undefined;
  }
}
