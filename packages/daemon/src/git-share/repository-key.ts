import { teamOfKey } from "./key-teams.ts";
import { isTreeOfTeam } from "./list-readers.ts";
import { listsOpenedBy } from "./opened-lists.ts";
import { ownTrees } from "./own-trees.ts";
import { repositoryKeyName } from "./repository-config.ts";
import { type SharedRepository, sharedTrees } from "./shared-tree.ts";
import { teamOfRepository } from "./shared-workspaces.ts";
import { readTeamKey, type TeamKey } from "./team-key.ts";

/** The key that a team uses in a repository; `key` only when this computer has it. */
export interface UsedTeamKey {
  name: string;
  key: TeamKey | undefined;
}

/**
 * The one that the repository's people agreed on, else one with which somebody shares already, first the
 * person. Anybody who can push can write down the name of a key, so one that opens something comes first.
 */
export async function teamKeyOf(
  repository: SharedRepository,
  team = teamOfRepository(repository.root, repository.env),
): Promise<UsedTeamKey | undefined> {
  const { root, env } = repository;
  const agreed = repositoryKeyName(root);
  if (agreed !== undefined && (await teamOfKey(agreed, repository)) === team) {
    return { name: agreed, key: readTeamKey(agreed, env) };
  }
  const used = new Set<string>();
  const { previous } = await ownTrees(repository, "sessions", team);
  for (const tree of [
    ...(previous ? [previous] : []),
    ...(await sharedTrees(repository, "sessions")),
  ]) {
    if (tree.keyId && (await isTreeOfTeam(tree, team, repository))) used.add(tree.keyId);
  }
  const [first] = used;
  if (first === undefined) return undefined;
  for (const name of used) {
    const key = readTeamKey(name, env);
    if (key && (await listsOpenedBy(key, repository)).length > 0) return { name, key };
  }
  return { name: first, key: undefined };
}
