import { repositoryBackend } from "@quillmere/api-client/backend-choice.ts";
import { certainEnabledRepositories } from "@quillmere/api-client/enabled-repositories.ts";
import { knownLocalTeams } from "@quillmere/api-client/hosted-workspaces.ts";
import { markLocalPerTeam, soleLocalTeam } from "@quillmere/api-client/local-routes.ts";
import {
  ensureLocalTeamWorkspace,
  type LocalWorkspacesFile,
  memberKey,
  mutateLocalWorkspaces,
  PERSONAL_KEY,
  primaryWorkspace,
  readLocalWorkspaces,
  repositoryWorkspaces,
  type WorkspaceMember,
} from "@quillmere/api-client/local-workspaces.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import {
  type CopyOrder,
  changeCopyOrders,
  isAssigned,
  isSameOrder,
} from "@quillmere/daemon/team-copies/orders.ts";
import type { Surroundings } from "../command.ts";

type Clocked = Pick<Surroundings, "env" | "now">;

/** A workspace of this computer as a person names it: "personal" or a Local team's id. */
export function localWorkspace(name: string, env: Environment): WorkspaceMember {
  if (name === PERSONAL_KEY) return null;
  if (!isLocalTeam(name, env)) throw new Error(`"${name}" is not one of your Local workspaces.`);
  return name;
}

export function isLocalTeam(id: string, env: Environment): boolean {
  const teams = [...readLocalWorkspaces(env).teams, ...knownLocalTeams(env, signedInUser(env))];
  return teams.some(({ orgId }) => orgId === id);
}

/** Puts a repository in one workspace. A team also gets its last weeks. Answers what else moved. */
export function moveRepository(
  root: string,
  to: WorkspaceMember,
  surroundings: Clocked,
): string | undefined {
  const { now } = surroundings;
  return change(root, to, surroundings, (file) => {
    const before = workspacesOf(root, file);
    if (before.length === 1 && before[0] === to && file.repositories[root]) return [];
    return assign(file, root, to, now);
  });
}

/**
 * Ticks or unticks one of the workspaces that a repository saves to. Nothing is copied. Answers what
 * else moved.
 */
export function setMembership(
  root: string,
  workspace: WorkspaceMember,
  isMember: boolean,
  surroundings: Clocked,
): string | undefined {
  const { env, now } = surroundings;
  if (!localRoots(env).includes(root)) {
    throw new Error(
      `Sessions in ${root} are not saved on this computer. Run quillmere enable --local in it first.`,
    );
  }
  return change(root, workspace, surroundings, (file) => {
    const before = workspacesOf(root, file);
    const others = before.filter((member) => member !== workspace);
    if (!isMember && others.length === 0) {
      throw new Error(
        "This is the only workspace that the repository saves to, so it could not be removed. Add another one first.",
      );
    }
    const workspaces = !isMember
      ? others
      : before.includes(workspace)
        ? before
        : [...before, workspace];
    const at = new Date(now()).toISOString();
    const known = file.repositories[root];
    const joined = isMember && !before.includes(workspace) ? { [memberKey(workspace)]: at } : {};
    file.repositories[root] = {
      orgId: primaryWorkspace(workspaces),
      workspaces,
      added: { ...known?.added, ...joined },
      since: known?.since ?? at,
    };
    const isBack = !isMember && workspaces.every((member) => member === null);
    return isBack ? [{ root, to: null, from: [workspace], at }] : [];
  });
}

/**
 * Changes a repository's workspaces. The first change on a computer ends the time in which Local was
 * one place: the other repositories then move to the team that this computer shared with, which a
 * sentence tells.
 */
function change(
  root: string,
  workspace: WorkspaceMember,
  { env, now }: Clocked,
  edit: (file: LocalWorkspacesFile) => CopyOrder[],
): string | undefined {
  const shared = soleLocalTeam(env, signedInUser(env));
  const others = shared ? localRoots(env).filter((other) => other !== root) : [];
  const chosen = knownLocalTeams(env, signedInUser(env)).find(({ orgId }) => orgId === workspace);
  for (const team of [chosen, shared]) if (team) ensureLocalTeamWorkspace(team, env, now);
  const moved = mutateLocalWorkspaces(env, (file) => {
    changeCopyOrders(env, (orders) => orders.filter((order) => isAssigned(order, file)));
    const orders = edit(file);
    const moving = others.filter((other) => !file.repositories[other]);
    for (const other of moving) {
      if (shared) orders.push(...assign(file, other, shared.orgId, now));
    }
    if (orders.length > 0) {
      changeCopyOrders(env, (waiting) => [
        ...waiting.filter((known) => !orders.some((order) => isSameOrder(order, known))),
        ...orders,
      ]);
    }
    return { write: true, result: moving };
  });
  markLocalPerTeam(env, now);
  if (!shared || moved.length === 0) return undefined;
  return `Repositories you turned on earlier moved to ${shared.name}, with their last 30 days.`;
}

/**
 * Puts a repository into one workspace; answers what is to be copied there, or to show in Personal again. Without a time in `added`
 * also sessions that are under way go on in the new workspace.
 */
function assign(
  file: LocalWorkspacesFile,
  root: string,
  to: WorkspaceMember,
  now: () => number,
): CopyOrder[] {
  const from = workspacesOf(root, file).filter((member) => member !== to);
  const at = new Date(now()).toISOString();
  const since = file.repositories[root]?.since ?? at;
  file.repositories[root] = { orgId: to, workspaces: [to], since };
  return from.length > 0 ? [{ root, to, from, at }] : [];
}

function workspacesOf(root: string, file: LocalWorkspacesFile): WorkspaceMember[] {
  const known = file.repositories[root];
  return known ? repositoryWorkspaces(known) : [null];
}

function localRoots(env: Environment): string[] {
  const unpinned = { ...env, QUILLMERE_BACKEND: undefined };
  const roots = certainEnabledRepositories(env).map(({ root }) => root);
  return roots.filter(
    (root) => repositoryBackend(unpinned, root, { rootOf: () => root }).kind === "local",
  );
}
