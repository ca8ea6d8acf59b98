import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { isOfAnotherAccount, PERSONAL_KEY } from "@quillmere/api-client/local-workspaces.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { hasLeftTeam } from "../team/team-policies.ts";
import { isTreeOfTeam } from "./list-readers.ts";
import { wayOfKey } from "./missing-key.ts";
import { type OwnTrees, ownTrees } from "./own-trees.ts";
import { publishIssues } from "./publish-issues.ts";
import { repositoryName } from "./repository-name.ts";
import { sealingKey } from "./sealing-key.ts";
import { staysOut, teamHurdle } from "./shareable-sessions.ts";
import { fetchShared, type SharedRepository, type SharedTree, sharedTrees } from "./shared-tree.ts";
import { sharedWorkspaces } from "./shared-workspaces.ts";
import { forgetLeft, type IssueStore, type Taken, takeIssuesOf } from "./take-issues.ts";
import { heldKeyNames, readTeamKey } from "./team-key.ts";

/** What a round did in one repository. */
export interface IssueSync extends Taken {
  repo: string;
  problems: string[];
  /** Why nothing could be shared, where sharing is on. */
  blocked?: string;
}

/** A repository with the workspace of one team. */
interface Place {
  repository: SharedRepository;
  remote: string;
  /** By `repositoryName`. */
  repo: string;
  owner: string;
  team: string;
  /** Null for Personal. */
  workspace: string | null;
  store: IssueStore;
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
  const shared = sharedWorkspaces(env).filter(({ team }) => team !== undefined);
  if (shared.length === 0) return undefined;

  const repo = await repositoryName(repository);
  const sync: IssueSync = { repo, problems: [], inserted: 0, shown: [], retired: [] };
  await attempt(fetchShared(repository), sync);
  if (sync.problems.length > 0) return sync;
  for (const { workspace, team = "" } of shared) {
    const store = await openStore(workspace);
    const place = { repository, remote, repo, owner, team, workspace, store };
    if (!hasLeftTeam(team, env)) await takeIssues(place, sync);
    await sendIssues(place, sync);
  }
  return sync;
}

/** Takes in what teammates did. Adds to `sync` what came of it. */
async function takeIssues(place: Place, sync: IssueSync): Promise<void> {
  const { repository, repo, owner, team, store } = place;
  const teammates: SharedTree[] = [];
  for (const tree of await sharedTrees(repository, "issues")) {
    if (tree.owner !== owner && (await isTreeOfTeam(tree, team, repository))) teammates.push(tree);
  }
  const taking = { repo, store, workspace: place.workspace ?? PERSONAL_KEY };
  for (const tree of teammates) {
    const taken = await attempt(takeIssuesOf(repository, { ...taking, tree }), sync);
    sync.inserted += taken?.inserted ?? 0;
    sync.shown.push(...(taken?.shown ?? []));
    sync.retired.push(...(taken?.retired ?? []));
  }
  const left = await attempt(forgetLeft(repository, { ...taking, trees: teammates }), sync);
  sync.retired.push(...(left ?? []));
}

/** Publishes what the person did. */
async function sendIssues(place: Place, sync: IssueSync): Promise<void> {
  const { repository, repo, team, workspace, store } = place;
  const own = await ownTrees(repository, "issues", team);
  const terms = await termsOf(place, own);
  if (terms.missingKey) {
    const way = wayOfKey(terms.missingKey, team, repository);
    sync.blocked = `Issues are not shared in ${repo}: its team key is not on this computer. ${way}`;
  }
  const { key, isOff, isHeld } = terms;
  if (!key) return;
  // Teammates take from an account only what it did.
  if (!isOff && workspace && isOfAnotherAccount(workspace, repository.env)) {
    sync.blocked = `Nothing new in issues is shared in ${repo} now: on this computer they are another account's. It goes out when that one signs in.`;
  }
  const issues = await store.query("issueShare.publish", { repo });
  const nothing = { ...issues, items: [], projects: {}, remaps: [], principals: [] };
  const publication = { ...own, key, team, repo, isHeld, issues: isOff ? nothing : issues };
  await attempt(publishIssues(repository, publication), sync);
}

/** A failure is told, and holds up nothing else. */
async function attempt<Result>(
  work: Promise<Result>,
  { problems }: IssueSync,
): Promise<Result | undefined> {
  try {
    return await work;
  } catch (error) {
    problems.push(messageOf(error));
    return undefined;
  }
}

/** On which terms the person shares. Without a key nothing goes out, and there is nothing to take back. */
async function termsOf({ repository, remote, team }: Place, { previous }: OwnTrees) {
  const { root, env } = repository;
  const hurdle = teamHurdle(root, remote, team, env);
  const isOff = !staysOut(hurdle);
  const sealing = await sealingKey(repository, team);
  if (!hurdle && sealing.kind === "usable") return { key: sealing.key, isOff, isHeld: false };
  const before = previous?.keyId === undefined ? undefined : readTeamKey(previous.keyId, env);
  const missingKey = !isOff && sealing.kind === "missing" ? sealing.name : undefined;
  return { key: before, isOff, isHeld: true, missingKey };
}
