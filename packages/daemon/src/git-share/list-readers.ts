import { teamsOf } from "../team/team-people.ts";
import { hasLeftTeam } from "../team/team-policies.ts";
import { isGivenKey, teamOfKey } from "./key-teams.ts";
import type { SharedRepository, SharedTree } from "./shared-tree.ts";
import { readTeamKey } from "./team-key.ts";
import { teamTag } from "./team-tag.ts";

/**
 * Whether a list is for the team's people, and sealed with their own key. People who share without a team
 * use the key that somebody gave them.
 */
export async function isTreeOfTeam(
  { keyId, team: tag }: SharedTree,
  team: string | undefined,
  repository: SharedRepository,
): Promise<boolean> {
  if (keyId === undefined) return false;
  const isOpen = tag === undefined || tag === teamTag() || team === undefined;
  // Of a key that is not here, the list itself says all that is known.
  if (tag !== undefined && !readTeamKey(keyId, repository.env)) return tag === teamTag(team);
  return (isOpen || tag === teamTag(team)) && (await teamOfKey(keyId, repository)) === team;
}

/** Whether a list is for the person to read. What no team claims is for everybody who has its key. */
export async function isForPerson(
  { keyId, team: tag }: SharedTree,
  repository: SharedRepository,
): Promise<boolean> {
  const { env } = repository;
  if (tag === undefined || tag === teamTag()) {
    const orgId = keyId && (await teamOfKey(keyId, repository));
    return !orgId || !hasLeftTeam(orgId, env);
  }
  const teams = teamsOf(env);
  const own = teams.find((orgId) => tag === teamTag(orgId));
  if (own) return !hasLeftTeam(own, env);
  return teams.length === 0 || (keyId !== undefined && isGivenKey(keyId, env));
}
