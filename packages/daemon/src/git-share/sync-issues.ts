import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localRouteOfRoot, soleLocalTeam } from "@quillmere/api-client/local-routes.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { publishIssues } from "./publish-issues.ts";
import { repositoryName } from "./repository-key.ts";
import { sealingKey } from "./sealing-key.ts";
import { sharingHurdle } from "./shareable-sessions.ts";
import { fetchShared, type SharedRepository, type SharedTree, sharedTrees } from "./shared-tree.ts";
import { forgetLeft, type IssueStore, type Taken, takeIssuesOf } from "./take-issues.ts";
import { heldKeyNames, readTeamKey } from "./team-key.ts";

/** What a round did in one repository. */
export interface IssueSync extends Taken {
  repo: string;
  problems: string[];
  /** Why nothing could be shared, where sharing is on. */
  blocked?: string;
}

/**
 * Sends what the person did to issues through a repository's git, and takes in what teammates did.
 * Answers nothing where nobody can share: without a team, a remote or any team key. Issues that belong
 * to no team are the person's alone, whatever they share of their sessions.
 */
export async function syncIssues(
  repository: SharedRepository,
  openStore: (orgId: string | null) => Promise<IssueStore>,
): Promise<IssueSync | undefined> {
  const { root, env } = repository;
  const owner = readDeviceConfig(env)?.identity.principalId;
  const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
  if (!owner || !remote || heldKeyNames(env).length === 0) return undefined;

  const { orgId } = localRouteOfRoot(root, env);
  if (orgId === null && !soleLocalTeam(env)) return undefined;
  const store = await openStore(orgId);
  const repo = await repositoryName(repository);
  const sync: IssueSync = { repo, problems: [], inserted: 0, shown: [], retired: [] };
  const attempt = async <Result>(work: Promise<Result>): Promise<Result | undefined> => {
    try {
      return await work;
    } catch (error) {
      sync.problems.push(messageOf(error));
      return undefined;
    }
  };
  await attempt(fetchShared(repository));
  if (sync.problems.length > 0) return sync;

  const trees = await sharedTrees(repository, "issues");
  const own = trees.find((tree) => tree.owner === owner);
  const teammates = trees.filter((tree) => tree !== own);
  const place = { repo, store, workspace: orgId ?? "personal" };
  for (const tree of teammates) {
    const taken = await attempt(takeIssuesOf(repository, { ...place, tree }));
    sync.inserted += taken?.inserted ?? 0;
    sync.shown.push(...(taken?.shown ?? []));
    sync.retired.push(...(taken?.retired ?? []));
  }
  const left = await attempt(forgetLeft(repository, { ...place, trees: teammates }));
  sync.retired.push(...(left ?? []));

  const terms = await termsOf(repository, own, remote);
  if (terms.missingKey) {
    sync.blocked = `Issues are not shared in ${repo}: its team key ${terms.missingKey} is not on this computer. Ask a teammate for it and add it.`;
  }
  const { key, isOff, isHeld } = terms;
  if (!key) return sync;
  const issues = await store.query("issueShare.publish", { repo });
  const nothing = { ...issues, items: [], projects: {}, remaps: [], principals: [] };
  const publication = { owner, key, previous: own, repo, isHeld, issues: isOff ? nothing : issues };
  await attempt(publishIssues(repository, publication));
  return sync;
}

/** On which terms the person shares. Without a key nothing goes out, and there is nothing to take back. */
async function termsOf(repository: SharedRepository, own: SharedTree | undefined, remote: string) {
  const { root, env } = repository;
  const isOff = sharingHurdle(root, remote, env) !== undefined;
  const sealing = await sealingKey(repository);
  if (!isOff && sealing.kind === "usable") return { key: sealing.key, isOff, isHeld: false };
  const before = own?.keyId === undefined ? undefined : readTeamKey(own.keyId, env);
  const missingKey = !isOff && sealing.kind === "missing" ? sealing.name : undefined;
  return { key: before, isOff, isHeld: true, missingKey };
}
