import { allOwnTrees, ownTrees } from "./own-trees.ts";
import { publishTree } from "./publish-tree.ts";
import {
  openedIndex,
  type SharedKind,
  type SharedRepository,
  type SharedTree,
} from "./shared-tree.ts";
import { readTeamKey } from "./team-key.ts";

interface LostLists {
  kind: SharedKind;
  /** With whom something is shared. */
  teams: readonly (string | undefined)[];
  /** Before anything changes: the remote may be ahead. */
  fetch(): Promise<void>;
}

/** Empties the person's lists for those with whom they share no workspace any more. */
export async function emptyLostLists(
  repository: SharedRepository,
  { kind, teams, fetch }: LostLists,
): Promise<void> {
  if ((await sortedTrees(repository, kind, teams)).lost.length === 0) return;
  await fetch();
  const emptied = new Set<string>();
  for (;;) {
    // Each publication makes a new commit, in which the others lie.
    const { kept, lost } = await sortedTrees(repository, kind, teams);
    const previous = lost.find(({ folder }) => !emptied.has(folder));
    if (!previous) return;
    emptied.add(previous.folder);
    const key = previous.keyId ? readTeamKey(previous.keyId, repository.env) : undefined;
    const index = Object.entries(Object(await openedIndex(repository, previous)));
    const isFull = index.some(([, value]) => Array.isArray(value) && value.length > 0);
    if (!key || !isFull) continue;
    const empty = index.map(([name, value]) => [name, Array.isArray(value) ? [] : value]);
    const { owner, team } = previous;
    const others = [...kept, ...lost].filter((tree) => tree !== previous);
    const nothing = { index: Object.fromEntries(empty), kept: [], items: new Map() };
    await publishTree(repository, { kind, owner, key, team, previous, others, ...nothing });
  }
}

async function sortedTrees(
  repository: SharedRepository,
  kind: SharedKind,
  teams: readonly (string | undefined)[],
): Promise<{ kept: SharedTree[]; lost: SharedTree[] }> {
  const kept: SharedTree[] = [];
  let lost = await allOwnTrees(repository, kind);
  for (const team of teams) {
    const { previous } = await ownTrees(repository, kind, team);
    if (previous) kept.push(previous);
    lost = lost.filter(({ folder }) => folder !== previous?.folder);
  }
  return { kept, lost };
}
