import type { RepositoryWorkspace, WorkspaceList, WorkspacesFile } from "./workspaces-file.ts";

type Choices = WorkspacesFile["repositories"];
export type ListedWorkspaces = Pick<WorkspaceList, "apiUrl" | "userId" | "workspaces">;

/** The workspace that was chosen for a repository. One that the person is no longer in counts as none. */
export function chosenWorkspace(
  root: string,
  file: WorkspacesFile,
  userId: string | undefined,
): RepositoryWorkspace | undefined {
  const { list } = file;
  const chosen = choicesOf(userId, file)[root];
  const isListed =
    !list || list.userId !== userId || list.workspaces.some(({ orgId }) => orgId === chosen?.orgId);
  return isListed ? chosen : undefined;
}

/** What an account chose for the repositories here. Where it chose nothing, the last one's choice holds. */
function choicesOf(
  userId: string | undefined,
  { list, repositories, others }: WorkspacesFile,
): Choices {
  const own = userId && userId !== list?.userId && others?.[userId];
  return own ? { ...repositories, ...own } : repositories;
}

/** The choices that go with a new list. Those of the account before it wait until that one signs in again. */
export function choicesWithList(
  file: WorkspacesFile,
  list: ListedWorkspaces,
  { enabledRoots, at }: { enabledRoots: string[]; at: string },
): Pick<WorkspacesFile, "repositories" | "others"> {
  const { repositories, pending, others } = file;
  const openRoots = enabledRoots.filter((root) => !repositories[root] && !pending?.includes(root));
  const hasSeveral = list.workspaces.filter(({ localTeam }) => !localTeam).length > 1;
  const isListed = (orgId: string) => list.workspaces.some((one) => one.orgId === orgId);
  const before = file.list?.userId === list.userId ? undefined : file.list;
  // What began since the last list may have been refused, and belongs to the workspace that comes next.
  const leftAt = (!before && file.list?.fetchedAt) || at;
  const known = Object.entries(choicesOf(list.userId, file)).map(
    ([root, { lostAt = leftAt, ...chosen }]) =>
      [root, isListed(chosen.orgId) ? chosen : { ...chosen, lostAt }] as const,
  );
  const own = { ...(hasSeveral && keptAtHome(openRoots, list, at)), ...Object.fromEntries(known) };
  if (!before) return { repositories: own, others };
  const theirs = { ...keptAtHome(openRoots, before, at), ...repositories };
  return { repositories: own, others: { ...others, [before.userId]: theirs } };
}

/**
 * Repositories for which nobody chose stay with the sign-in's workspace: neither a second one nor a later
 * sign-in elsewhere can move them.
 */
function keptAtHome(
  roots: string[],
  { workspaces }: Pick<WorkspaceList, "workspaces">,
  chosenAt: string,
): Choices {
  const home = workspaces.find(({ signIn, localTeam }) => signIn && !localTeam);
  if (!home) return {};
  const { orgId, name } = home;
  return Object.fromEntries(roots.map((root) => [root, { orgId, name, chosenAt, how: "kept" }]));
}
