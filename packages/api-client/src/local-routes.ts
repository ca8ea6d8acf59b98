import { accessSync, constants, lstatSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { errorCode } from "@quillmere/computer/files/error-code.ts";
import { closestRoot, realPath } from "@quillmere/computer/files/path-within.ts";
import { gitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { type LocalTeam, localTeamOf } from "./hosted-workspaces.ts";
import { localPaths } from "./local-paths.ts";
import {
  memberKey,
  readLocalWorkspaces,
  repositoryWorkspaces,
  type WorkspaceMember,
} from "./local-workspaces.ts";
import type { RootFinder } from "./workspace-route.ts";

/** One Local workspace that the work in a folder is saved to. */
export interface LocalRoute {
  /** Null for Personal, as the name. */
  orgId: string | null;
  name: string | null;
  root: string | null;
  /** When the repository joined this workspace. */
  addedAt?: string;
}

const PERSONAL_ROUTE: LocalRoute = { orgId: null, name: null, root: null };

/** The repository of a folder: its git checkout, or the folder itself outside git. */
export function localRootOf(folder: string, rootOf: RootFinder = gitCheckoutRoot): string {
  const place = realPath(folder);
  return rootOf(place) ?? place;
}

export function localRepositoryWorkspaces(root: string, env: Environment): WorkspaceMember[] {
  const assignment = readLocalWorkspaces(env).repositories[root];
  return assignment ? repositoryWorkspaces(assignment) : [null];
}

/** Every Local workspace that work in a folder goes to, in order; never empty. */
export function localRoutesFor(
  env: Environment,
  folder: string | undefined,
  rootOf: RootFinder = gitCheckoutRoot,
): LocalRoute[] {
  const { teams, repositories } = readLocalWorkspaces(env);
  const roots = Object.keys(repositories);
  if (!folder || roots.length === 0) return [PERSONAL_ROUTE];
  const place = realPath(folder);
  const root = rootOf(place) ?? closestRoot(roots, place);
  if (root === undefined) return [PERSONAL_ROUTE];
  const assignment = repositories[root];
  if (!assignment) return [{ ...PERSONAL_ROUTE, root }];
  return repositoryWorkspaces(assignment).map((member) => {
    const team = teams.find(({ orgId }) => orgId === member);
    const addedAt = assignment.added?.[memberKey(member)];
    return {
      orgId: team?.orgId ?? null,
      name: team?.name ?? null,
      root,
      ...(addedAt !== undefined && { addedAt }),
    };
  });
}

/** For readers of a single workspace: the first team, so shared work never reads as Personal. */
export function localRouteFor(
  env: Environment,
  folder: string | undefined,
  rootOf?: RootFinder,
): LocalRoute {
  const routes = localRoutesFor(env, folder, rootOf);
  return routes.find(({ orgId }) => orgId !== null) ?? routes[0] ?? PERSONAL_ROUTE;
}

/** The same for a repository's root folder, for which git need not be asked. */
export function localRouteOfRoot(root: string, env: Environment): LocalRoute {
  return localRouteFor(env, root, () => root);
}

export function localPerTeamMarkerPath(env: Environment): string {
  return join(localPaths(env).dir, "per-team.json");
}

/**
 * Whether each team sees only its own repositories here. That begins with the first repository that
 * is given a workspace and never ends. In doubt the answer is yes: nothing is shown to others.
 */
export function localPerTeamMode(env: Environment): boolean {
  try {
    lstatSync(localPerTeamMarkerPath(env));
    return true;
  } catch (error) {
    if (errorCode(error) !== "ENOENT") return true;
  }
  try {
    if (Object.keys(readLocalWorkspaces(env).repositories).length === 0) return false;
    markLocalPerTeam(env);
  } catch {
    // Unreadable, or the marker cannot be written: private all the same.
  }
  return true;
}

/** The team that all work of this computer is shared with, until repositories are given to teams. */
export function soleLocalTeam(env: Environment, userId?: string): LocalTeam | undefined {
  return localPerTeamMode(env) ? undefined : localTeamOf(env, userId);
}

export function markLocalPerTeam(env: Environment, now: () => number = Date.now): void {
  const path = localPerTeamMarkerPath(env);
  try {
    accessSync(path, constants.R_OK);
  } catch {
    const marker = { v: 1, since: new Date(now()).toISOString() };
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(path, `${JSON.stringify(marker)}\n`, { mode: 0o600 });
  }
}
