import { SharedSessionsIndex } from "./shared-sessions.ts";
import { readSealed, type SharedRepository, type SharedTree, sharedTrees } from "./shared-tree.ts";
import type { TeamKey } from "./team-key.ts";

export interface OpenedList {
  tree: SharedTree;
  index: SharedSessionsIndex;
}

/** What people share in the repository with a key, as far as it really is that key. */
export async function listsOpenedBy(
  key: TeamKey,
  repository: SharedRepository,
): Promise<OpenedList[]> {
  const lists: OpenedList[] = [];
  for (const tree of await sharedTrees(repository, "sessions")) {
    if (tree.keyId !== key.name) continue;
    const opened = await readSealed(repository, tree, "index", key).catch(() => undefined);
    const index = SharedSessionsIndex.safeParse(opened).data;
    if (index) lists.push({ tree, index });
  }
  return lists;
}
