import { hash } from "node:crypto";
import type { ProcedureCalls } from "@quillmere/api-client/procedure-calls.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import type { ShareableMemory } from "@quillmere/schema/procedures/machine/notes.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";
import { ownTrees } from "./own-trees.ts";
import { publishTree } from "./publish-tree.ts";
import { repositoryName } from "./repository-name.ts";
import { SealedTooLargeError } from "./sealed.ts";
import { sealingKey } from "./sealing-key.ts";
import { sharingRules } from "./shareable-sessions.ts";
import { openedIndex, readSealed, type SharedRepository, type SharedTree } from "./shared-tree.ts";
import { isUntouched } from "./sign-list.ts";
import { readTeamKey, type TeamKey } from "./team-key.ts";
import { teamTag } from "./team-tag.ts";

export const SharedMemory = z.object({
  /** Stands for what it says and cites. */
  cid: z.string(),
  id: z.string(),
  kind: z.enum(["remembered", "derived"]),
  statement: z.string(),
  type: z.string(),
  session: z.guid().nullable(),
  cites: z.array(z.string()),
  published: z.string(),
});
export type SharedMemory = z.infer<typeof SharedMemory>;

/** The sealed `index` of a person's shared memories: all there is. */
export const SharedMemoriesIndex = z.object({
  v: z.literal(1),
  by: z.string().nullable().catch(null),
  /** Where it belongs, by `repositoryName`: it could have been copied to another git host. */
  repository: z.string().nullable().catch(null),
  memories: understoodList(SharedMemory),
});
export type SharedMemoriesIndex = z.infer<typeof SharedMemoriesIndex>;

/** Memories are shared by the daemon and by the tool, which has the machine's procedures only. */
type MachineCalls = ProcedureCalls<MachineContract>;

interface Sharing {
  store: MachineCalls;
  /** The team whose workspace the store is; none for Personal. */
  team: string | undefined;
  now(): number;
}

/** What would be shared here: the marked memories of this repository's sessions, without secrets. */
export async function memoriesToShare(
  repository: SharedRepository,
  { store, team, now }: Sharing,
): Promise<SharedMemory[]> {
  const { root, env } = repository;
  const marked = await store.query("notes.shareable");
  if (marked.length === 0) return [];
  const name = await repositoryName(repository);
  const { isFromHere, allows } = sharingRules(root, team, { env, now });
  const nameOf = (remote: string | null) => repositoryIdentity(remote)?.fullName.toLowerCase();
  return (
    marked
      .filter(({ harness }) => allows(harness))
      // Capture forgets where old sessions ran: these are known by their remote.
      .filter(
        ({ sessionId, repository: remote }) => isFromHere(sessionId) || nameOf(remote) === name,
      )
      .map((memory) => sharedMemory(memory, now()))
  );
}

/** Shares these memories, and no others, with the people who hold the team's key. */
export async function shareMemories(
  repository: SharedRepository,
  memories: readonly SharedMemory[],
  { store, team, by }: { store: MachineCalls; team: string | undefined; by: string | null },
): Promise<void> {
  const sealing = await sealingKey(repository, team);
  if (sealing.kind !== "usable") {
    throw new Error(
      "This repository has no team key that you use. Run quillmere memory key list to see why.",
    );
  }
  await publish(repository, memories, { key: sealing.key, by, store, team });
}

/**
 * Takes back what the person forgot, corrected or unmarked. With `isOff` everything goes: they share
 * nothing here any more. Nothing new is ever shared by itself.
 */
export async function takeBackMemories(
  repository: SharedRepository,
  { isOff, ...sharing }: Sharing & { isOff: boolean },
): Promise<void> {
  const { previous: tree } = await ownTrees(repository, "memory", sharing.team);
  const key = tree?.keyId ? readTeamKey(tree.keyId, repository.env) : undefined;
  if (!tree || !key) return;
  const index = await readIndex(repository, tree, key);
  if (index.memories.length === 0) return;
  const standing = isOff ? [] : await memoriesToShare(repository, sharing);
  const shared = new Set(index.memories.map(({ cid }) => cid));
  const kept = standing.filter(({ cid }) => shared.has(cid));
  if (kept.length === shared.size && (await isUntouched(tree, repository))) return;
  const { store, team } = sharing;
  await publish(repository, kept, { key, by: index.by, store, team });
}

interface Publishing {
  key: TeamKey;
  by: string | null;
  store: MachineCalls;
  team: string | undefined;
}

async function publish(
  repository: SharedRepository,
  memories: readonly SharedMemory[],
  { key, by, store, team }: Publishing,
): Promise<void> {
  const own = await ownTrees(repository, "memory", team);
  const opened = own.previous && (await openedIndex(repository, own.previous));
  const before = SharedMemoriesIndex.safeParse(opened).data?.memories ?? [];
  const name = await repositoryName(repository);
  const known = new Map(before.map((memory) => [memory.cid, memory]));
  const shared = memories.map((memory) => {
    return { ...memory, published: known.get(memory.cid)?.published ?? memory.published };
  });
  const index: SharedMemoriesIndex = { v: 1, by, repository: name, memories: shared };
  const list = { key, team: teamTag(team), index, kept: [], items: new Map() };
  const commit = await publishTree(repository, { kind: "memory", ...own, ...list });
  const now = new Set(memories.map(({ cid }) => cid));
  const told = ({ id: memoryId, kind: memoryKind, cid: contentId }: SharedMemory) => {
    return { memoryId, memoryKind, repo: name, contentId, commit };
  };
  for (const memory of shared.filter(({ cid }) => !known.has(cid))) {
    const redactionHits = memory.statement.split("[REDACTED").length - 1;
    await store.mutate("notes.published", { ...told(memory), redactionHits });
  }
  for (const memory of before.filter(({ cid }) => !now.has(cid))) {
    await store.mutate("notes.unpublished", { ...told(memory), why: "unpublished" });
  }
}

export async function readIndex(
  repository: SharedRepository,
  tree: SharedTree,
  key: TeamKey,
): Promise<SharedMemoriesIndex> {
  const index = await readSealed(repository, tree, "index", key).catch((error) => {
    if (error instanceof SealedTooLargeError) throw error;
  });
  const read = SharedMemoriesIndex.safeParse(index).data;
  if (read) return read;
  throw new Error(`Shared memories could not be opened with the team key ${key.name}.`);
}

function sharedMemory(memory: ShareableMemory, now: number): SharedMemory {
  const { id, kind, type, sessionId: session, cites } = memory;
  const statement = redacted(memory.statement);
  const cid = hash("sha256", JSON.stringify([type, statement, cites]));
  return { cid, id, kind, type, statement, session, cites, published: new Date(now).toISOString() };
}
