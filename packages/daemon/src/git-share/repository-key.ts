import { gitText } from "@quillmere/computer/git/git.ts";
import { repositoryKeyName } from "./repository-config.ts";
import { SharedSessionsIndex } from "./shared-sessions.ts";
import { readSealed, type SharedRepository, sharedTrees } from "./shared-tree.ts";
import { readTeamKey, type TeamKey } from "./team-key.ts";

/** The team key that a repository uses; `key` only when this computer has it. */
export interface UsedTeamKey {
  name: string;
  key: TeamKey | undefined;
}

/**
 * The one that its people agreed on, else one with which somebody shares already. Anybody who can
 * push can write down the name of a key, so one that opens something comes first.
 */
export async function teamKeyOf(repository: SharedRepository): Promise<UsedTeamKey | undefined> {
  const { root, env } = repository;
  const agreed = repositoryKeyName(root);
  if (agreed !== undefined) return { name: agreed, key: readTeamKey(agreed, env) };
  const trees = await sharedTrees(repository, "sessions");
  const [first, ...others] = new Set(trees.flatMap(({ keyId }) => keyId ?? []));
  if (first === undefined) return undefined;
  for (const name of [first, ...others]) {
    const key = readTeamKey(name, env);
    if (key && (await listsOpenedBy(key, repository)).length > 0) return { name, key };
  }
  return { name: first, key: undefined };
}

/** What people share in the repository with a key, as far as it really is that key. */
export async function listsOpenedBy(
  key: TeamKey,
  repository: SharedRepository,
): Promise<SharedSessionsIndex[]> {
  const lists: SharedSessionsIndex[] = [];
  for (const tree of await sharedTrees(repository, "sessions")) {
    if (tree.keyId !== key.name) continue;
    const index = await readSealed(repository, tree, "index", key).catch(() => undefined);
    const list = SharedSessionsIndex.safeParse(index).data;
    if (list) lists.push(list);
  }
  return lists;
}

/** "owner/name" of its remote, however each computer spells the host. */
export async function repositoryName({ root, env }: SharedRepository): Promise<string> {
  const remote = (await gitText({ folder: root, env }, "remote", "get-url", "origin")) ?? "";
  const segments = remote.replace(/(?:\.git)?\/*$/, "").split(/[/:]+/);
  return segments.slice(-2).join("/").toLowerCase();
}
