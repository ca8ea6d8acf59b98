import { basename } from "node:path";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { IssueShareItem, IssueSharePublish } from "@quillmere/schema/issue-share.ts";
import type { OwnTrees } from "./own-trees.ts";
import { publishTree } from "./publish-tree.ts";
import { type SharedIssue, type SharedIssueSummary, SharedIssuesIndex } from "./shared-issues.ts";
import { itemFiles, openedIndex, type SharedRepository, type SharedTree } from "./shared-tree.ts";
import { isUntouched } from "./sign-list.ts";
import type { TeamKey } from "./team-key.ts";
import { teamTag } from "./team-tag.ts";

export interface IssuesToPublish extends OwnTrees {
  key: TeamKey;
  /** Who may see them. */
  team: string | undefined;
  /** By `repositoryName`. */
  repo: string;
  issues: IssueSharePublish;
  /** Nothing new goes out now. What the person stopped sharing is taken out all the same. */
  isHeld: boolean;
}

/** Publishes what is new. What is not among the issues any more is taken out. */
export async function publishIssues(
  repository: SharedRepository,
  { key, team, repo, issues, isHeld, ...own }: IssuesToPublish,
): Promise<void> {
  const { previous } = own;
  // Sealed with another key, or changed by somebody else, everything is shared anew.
  const isSameKey = previous?.keyId === key.name;
  const mayStay = isSameKey && (isHeld || (await isUntouched(previous, repository)));
  const before = mayStay ? await issuesIndex(repository, previous) : undefined;
  const summaries = issues.items.map(summaryOf);
  const isThere = new Set(summaries.map(({ itemId }) => itemId));
  const index: SharedIssuesIndex = {
    v: 1,
    by: issues.displayName,
    repository: repo,
    home: issues.home,
    principals: issues.principals,
    ...teamClaim(team, repository),
    events: [...Object.values(issues.projects).flat(), ...issues.remaps],
    issues: summaries,
    ...(isHeld && {
      events: before?.events ?? [],
      issues: before?.issues.filter(({ itemId }) => isThere.has(itemId)) ?? [],
    }),
  };
  if (!previous && index.issues.length === 0) return;
  // A list of an earlier version does not say yet whose it is.
  const isNamed = previous?.team === teamTag(team);
  const isSame = JSON.stringify(before) === JSON.stringify(SharedIssuesIndex.parse(index));
  if (isSame && isNamed) return;

  const known = new Map(before?.issues.map(({ itemId, version }) => [itemId, version]));
  const items = new Map<string, SharedIssue>();
  for (const item of issues.items) {
    if (isHeld || known.get(item.itemId) === versionOf(item)) continue;
    items.set(item.itemId, { v: 1, events: item.events });
  }
  const ids = new Set(index.issues.map(({ itemId }) => itemId));
  const isKept = (id: string) => ids.has(id) && !items.has(id);
  const files = before && previous ? await itemFiles(repository, previous) : [];
  const kept = files.filter(({ path }) => isKept(basename(path)));
  const list = { key, team: teamTag(team), index, kept, items };
  await publishTree(repository, { kind: "issues", ...own, ...list });
}

/** Nothing while its key is not on this computer. */
export async function issuesIndex(
  repository: SharedRepository,
  tree: SharedTree,
): Promise<SharedIssuesIndex | undefined> {
  return SharedIssuesIndex.safeParse(await openedIndex(repository, tree)).data;
}

function summaryOf(item: IssueShareItem): SharedIssueSummary {
  return { itemId: item.itemId, version: versionOf(item), isMade: item.origin === null };
}

/** Events are only ever added. */
function versionOf({ events }: IssueShareItem): string {
  const { id }: Record<string, unknown> = Object(events.at(-1));
  return `${events.length} ${id}`;
}

/** Teammates know the person by who they are in the team, on whatever computer. */
function teamClaim(
  orgId: string | undefined,
  { env }: SharedRepository,
): Pick<SharedIssuesIndex, "team"> {
  const userId = signedInUser(env);
  return userId && orgId ? { team: { orgId, userId } } : {};
}
