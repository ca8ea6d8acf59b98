import {
  localPerTeamMode,
  localRouteOfRoot,
  soleLocalTeam,
} from "@quillmere/api-client/local-routes.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

/** A Local workspace whose work is shared. */
export interface SharedWorkspace {
  /** Null for Personal. */
  workspace: string | null;
  /** Who may see it; nobody's for people who share by hand, without a team. */
  team: string | undefined;
}

/**
 * Each team sees what its own workspace holds, also of a repository that saves elsewhere by now. Personal
 * is shared only until repositories are given to teams.
 */
export function sharedWorkspaces(env: Environment): SharedWorkspace[] {
  if (!localPerTeamMode(env)) return [{ workspace: null, team: soleLocalTeam(env)?.orgId }];
  return readLocalWorkspaces(env).teams.map(({ orgId }) => ({ workspace: orgId, team: orgId }));
}

/** The Local team of a repository: its first one, else the one that this computer shares with. */
export function teamOfRepository(root: string, env: Environment): string | undefined {
  return localRouteOfRoot(root, env).orgId ?? soleLocalTeam(env)?.orgId;
}
