import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { teamsHere } from "@quillmere/api-client/local-workspaces.ts";
import { readTeamMembersCache } from "@quillmere/api-client/team-members.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { TeamMember } from "@quillmere/schema/bridge/teams.ts";

export interface TeamOfPerson {
  env: Environment;
  orgId: string;
  /** The account that is signed in. */
  userId: string;
}

/** The person's Local teams that this computer knows, first the one that it shares with. */
export function teamsOf(env: Environment, userId?: string): string[] {
  const shared = localTeamOf(env, userId);
  const here = teamsHere(env).map(({ orgId }) => orgId);
  return [...new Set([...(shared ? [shared.orgId] : []), ...here])];
}

/** What everybody is called who is on one of the person's teams, or was. */
export function namesInTeams(env: Environment): ReadonlyMap<string, string> {
  const userId = signedInUser(env);
  const lists = teamsOf(env, userId).map((orgId) => readTeamMembersCache(orgId, userId, env));
  const people = lists.flatMap((list) => (list ? [...list.members, ...list.left] : []));
  return new Map(
    people.flatMap(({ principalId, name }) => (principalId ? [[principalId, name]] : [])),
  );
}

/** The others on a team, as they were read last. */
export function teammates({ env, orgId, userId }: TeamOfPerson): TeamMember[] {
  const members = readTeamMembersCache(orgId, userId, env)?.members ?? [];
  return members.filter((member) => member.userId !== userId);
}
