import { issuePublisher } from "@quillmere/api-client/team-principal.ts";
import { git, gitText } from "@quillmere/computer/git/git.ts";
import type { IssueShareImport, IssueShareImportResult } from "@quillmere/schema/issue-share.ts";
import type { StoreCalls } from "../threads/local-stores.ts";
import { issuesIndex } from "./publish-issues.ts";
import { openingKey } from "./read-teammates.ts";
import { SharedIssue, SharedIssuesIndex } from "./shared-issues.ts";
import { openedIndex, readItems, type SharedRepository, type SharedTree } from "./shared-tree.ts";
import { hasOwnItems, publisherOf } from "./signed-lists.ts";

/** So many events go to the store at once. */
const BATCH = 1_000;
/** The same in bytes, also for what a teammate did to one issue: the store refuses longer requests. */
const BATCH_BYTES = 8 * 1024 * 1024;

export type IssueStore = Pick<StoreCalls, "query" | "mutate">;
export type Taken = Pick<IssueShareImportResult, "inserted" | "shown" | "retired">;

export interface TeammatesIssues {
  tree: SharedTree;
  /** By `repositoryName`. */
  repo: string;
  store: IssueStore;
  /** Names the store: another one has taken nothing yet. */
  workspace: string;
}

/** Brings what a teammate did since the last time into the store. */
export async function takeIssuesOf(
  repository: SharedRepository,
  { tree, repo, store, workspace }: TeammatesIssues,
): Promise<Taken> {
  const taken: Taken = { inserted: 0, shown: [], retired: [] };
  const options = { folder: repository.root, env: repository.env };
  const ref = takenRef(workspace, tree.owner);
  const last = await gitText(options, "rev-parse", "--verify", "--quiet", ref);
  if (last === tree.commit) return taken;

  const key = openingKey(tree, repository);
  const opened = await openedIndex(repository, tree);
  const index = SharedIssuesIndex.safeParse(opened).data;
  if (!index) {
    throw new Error(`A teammate's issues could not be opened with the team key ${key.name}.`);
  }
  if (index.repository !== repo) return taken;
  const claimed = issuePublisher({ ...index, owner: tree.owner });
  const isTheirs = await publisherOf(opened, tree, repository, claimed);
  if (!isTheirs || !(await hasOwnItems(opened, tree, repository))) return taken;
  const before = last ? await issuesIndex(repository, { ...tree, commit: last }) : undefined;
  // What one account did is taken from no other: then it comes anew.
  const isSamePublisher = before && issuePublisher({ ...before, owner: tree.owner }) === claimed;
  const known = new Map(
    isSamePublisher ? before.issues.map(({ itemId, version }) => [itemId, version]) : [],
  );
  const changed = index.issues.filter(({ itemId, version }) => known.get(itemId) !== version);
  const tell = async (events: unknown[]) => {
    const result = await store.mutate("issueShare.import", parcelOf(index, tree, events));
    taken.inserted += result.inserted;
    taken.shown.push(...result.shown);
    taken.retired.push(...result.retired);
  };

  const ids = changed.map(({ itemId }) => itemId);
  let events = index.events;
  let bytes = 0;
  const limits = { key, mostBytes: BATCH_BYTES };
  for await (const item of readItems(repository, tree, ids, limits)) {
    if (events.length >= BATCH || bytes + item.bytes > BATCH_BYTES) {
      await tell(events);
      events = [];
      bytes = 0;
    }
    events = events.concat(SharedIssue.parse(item.value).events);
    bytes += item.bytes;
  }
  await tell(events);
  await git(options, "update-ref", ref, tree.commit);
  return taken;
}

/** Takes back the issues of teammates who share none here any more. */
export async function forgetLeft(
  { root, env }: SharedRepository,
  { trees, repo, store, workspace }: Omit<TeammatesIssues, "tree"> & { trees: SharedTree[] },
): Promise<string[]> {
  const options = { folder: root, env };
  const prefix = takenRef(workspace, "");
  const refs = await gitText(options, "for-each-ref", "--format=%(refname)", prefix);
  const there = new Set(trees.map(({ owner }) => owner));
  const retired: string[] = [];
  for (const ref of refs?.split("\n").filter(Boolean) ?? []) {
    const owner = ref.slice(prefix.length);
    if (there.has(owner)) continue;
    const gone = { repo, owner, reason: "owner_gone" } as const;
    retired.push(...(await store.mutate("issueShare.retire", gone)).retired);
    await git(options, "update-ref", "-d", ref);
  }
  return retired;
}

/** Where git notes what a store has taken in. */
const takenRef = (workspace: string, owner: string) => `refs/quillmere/taken/${workspace}/${owner}`;

function parcelOf(
  { by, home, principals, team, issues, repository }: SharedIssuesIndex,
  { owner }: SharedTree,
  events: unknown[],
): IssueShareImport {
  return {
    repo: repository,
    owner,
    displayName: by,
    from: home,
    principals,
    team,
    events,
    items: issues.flatMap(({ itemId, isMade }) => (isMade ? [itemId] : [])),
  };
}
