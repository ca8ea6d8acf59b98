import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { teamOfKey } from "./key-teams.ts";
import {
  type SharedKind,
  type SharedRepository,
  type SharedTree,
  sharedTrees,
} from "./shared-tree.ts";
import { teamOfRepository } from "./shared-workspaces.ts";
import { teamTag } from "./team-tag.ts";

/** What the person publishes of a kind: for one team, and for everybody else. */
export interface OwnTrees {
  /** The person's device. */
  owner: string;
  previous: SharedTree | undefined;
  others: SharedTree[];
}

export async function ownTrees(
  repository: SharedRepository,
  kind: SharedKind,
  team: string | undefined,
): Promise<OwnTrees> {
  const trees = await allOwnTrees(repository, kind);
  const previous = await treeFor(team, trees, repository);
  const others = trees.filter((tree) => tree !== previous);
  return { owner: ownerHere(repository), previous, others };
}

export async function allOwnTrees(
  repository: SharedRepository,
  kind: SharedKind,
): Promise<SharedTree[]> {
  const owner = ownerHere(repository);
  return (await sharedTrees(repository, kind, owner)).filter((tree) => tree.owner === owner);
}

function ownerHere({ env }: SharedRepository): string {
  return readDeviceConfig(env)?.identity.principalId ?? "";
}

/** A list without a word of its team belongs to the one that has its key, else to the repository's. */
async function treeFor(
  team: string | undefined,
  trees: readonly SharedTree[],
  repository: SharedRepository,
): Promise<SharedTree | undefined> {
  const tagged = trees.find((tree) => tree.team === teamTag(team));
  if (tagged) return tagged;
  const old = trees.find((tree) => tree.team === undefined);
  const known = old?.keyId && (await teamOfKey(old.keyId, repository));
  return (known || teamOfRepository(repository.root, repository.env)) === team ? old : undefined;
}
