import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { teamOfKey } from "./key-teams.ts";
import {
  gitIn,
  SEEN,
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

/** By kind, where the person's lists stand. Whoever can push can also change them, or take them away. */
export async function ownCommits(repository: SharedRepository): Promise<Map<string, string>> {
  const format = "--format=%(refname) %(objectname)";
  const own = `${SEEN}/*/${ownerHere(repository)}`;
  const list = await gitText(gitIn(repository), "for-each-ref", format, own);
  return new Map(
    list?.split("\n").map((line) => {
      const [ref = "", commit = ""] = line.split(" ");
      return [ref.split("/").at(-2) ?? "", commit];
    }),
  );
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
