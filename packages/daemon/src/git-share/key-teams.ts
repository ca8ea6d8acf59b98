import { localRepositoryWorkspaces } from "@quillmere/api-client/local-routes.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { z } from "zod";
import { TeamList } from "../team/team-list.ts";
import { teamsOf } from "../team/team-people.ts";
import { hasRelay } from "../team/team-policies.ts";
import { listsOpenedBy } from "./opened-lists.ts";
import { repositoryKeyName } from "./repository-config.ts";
import { repositoryName } from "./repository-name.ts";
import type { SharedRepository } from "./shared-tree.ts";
import { teamOfRepository } from "./shared-workspaces.ts";
import { keySavedAt, readTeamKey, type TeamKey } from "./team-key.ts";
import { teamTag } from "./team-tag.ts";

const KeyOfTeam = z.object({
  key: z.string(),
  /** By `repositoryName`. */
  repository: z.string(),
  /** Null for a key of no team, or of several: no team's work is sealed with it. */
  orgId: z.string().nullable(),
});

const records = new TeamList("keys", KeyOfTeam);
const givenKeys = new TeamList("given-keys", z.object({ key: z.string() }));

/** Notes whose people have a key. The first note stays: nobody can take a key back. */
export async function noteTeamOfKey(
  key: string,
  orgId: string | null,
  repository: SharedRepository,
): Promise<void> {
  const note = { key, repository: await repositoryName(repository), orgId };
  const isSame = (one: typeof note) => one.key === key && one.repository === note.repository;
  if (records.read(repository.env).some(isSame)) return;
  records.change(repository.env, (all) => (all.some(isSame) ? all : [...all, note]));
}

/** Somebody gave the person a key by hand: all that it opens is theirs to read. */
export function noteGivenKey(key: string, env: Environment): void {
  givenKeys.change(env, (all) => [...all.filter((one) => one.key !== key), { key }]);
}

export function isGivenKey(name: string, env: Environment): boolean {
  return givenKeys.read(env).some(({ key }) => key === name);
}

/** The one team whose people have a key in a repository. */
export async function teamOfKey(
  name: string,
  repository: SharedRepository,
): Promise<string | undefined> {
  const { root, env } = repository;
  const here = await repositoryName(repository);
  const noted = records.read(env).find((one) => one.key === name && one.repository === here);
  if (noted) return noted.orgId ?? undefined;
  const likely = teamOfRepository(root, env);
  const key = readTeamKey(name, env);
  if (likely === undefined || !key) return likely;
  const orgId = await teamOfOldKey(key, likely, repository);
  await noteTeamOfKey(name, orgId, repository);
  return orgId ?? undefined;
}

/**
 * Keys that came by hand or from an earlier version say nothing of a team. They belong to the one that
 * lists name with them, else to the repository's own.
 */
async function teamOfOldKey(
  key: TeamKey,
  likely: string,
  repository: SharedRepository,
): Promise<string | null> {
  const { root, env } = repository;
  const lists = await listsOpenedBy(key, repository);
  const tags = lists.flatMap(({ tree }) => tree.team ?? []).filter((tag) => tag !== teamTag());
  if (tags.length > 0) {
    return teamsOf(env).find((orgId) => tags.includes(teamTag(orgId))) ?? null;
  }
  const { teams, repositories } = readLocalWorkspaces(env);
  const savedAt = keySavedAt(key.name, env);
  const hadTeam = (orgId: string) => {
    const joinedAt = repositories[root]?.added?.[orgId];
    return joinedAt === undefined || Date.parse(joinedAt) <= savedAt;
  };
  const isAlone = localRepositoryWorkspaces(root, env).filter((member) => member).length < 2;
  if (teams.length < 2 || (isAlone && hadTeam(likely))) return likely;
  // An earlier version gave it to the people of all the repository's teams. Where keys travel by themselves,
  // each team gets a new one; else it stays with the team that the repository had when it came.
  if (hasRelay(likely, env) && repositoryKeyName(root) !== key.name) return null;
  if (hadTeam(likely)) return likely;
  const [only, ...others] = teams.filter(({ orgId }) => hadTeam(orgId));
  return only && others.length === 0 ? only.orgId : null;
}
