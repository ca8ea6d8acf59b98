import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import {
  type LocalTeamWorkspace,
  readLocalWorkspaces,
} from "@quillmere/api-client/local-workspaces.ts";
import { readTeamMembersCache } from "@quillmere/api-client/team-members.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { TeamMember } from "@quillmere/schema/bridge/teams.ts";
import { firstName } from "@quillmere/schema/words.ts";
import { ActionError } from "../actions/action.ts";

export interface TeamOfPerson {
  env: Environment;
  orgId: string;
  /** The account that is signed in. */
  userId: string;
}

/** The person's Local teams that this computer knows, first the one that it shares with. */
export function teamsOf(env: Environment, userId: string): string[] {
  const shared = localTeamOf(env, userId);
  const here = teamsHere(env).map(({ orgId }) => orgId);
  return [...new Set([...(shared ? [shared.orgId] : []), ...here])];
}

/** Those with a workspace here. None while the file is not understood: then nothing is shared. */
export function teamsHere(env: Environment): LocalTeamWorkspace[] {
  try {
    return readLocalWorkspaces(env).teams;
  } catch {
    return [];
  }
}

/** The others on a team, as they were read last. */
export function teammates({ env, orgId, userId }: TeamOfPerson): TeamMember[] {
  const members = readTeamMembersCache(orgId, userId, env)?.members ?? [];
  return members.filter((member) => member.userId !== userId);
}

/** The one whom a person means by a name, a first name or an address. */
export function teammateCalled(who: string, people: readonly TeamMember[]): TeamMember | undefined {
  const wanted = who.trim().toLowerCase();
  const namesOf = [
    ({ email }: TeamMember) => email,
    ({ name }: TeamMember) => name,
    ({ name }: TeamMember) => firstName(name),
  ];
  for (const nameOf of namesOf) {
    const [found, another] = people.filter((one) => nameOf(one)?.toLowerCase() === wanted);
    if (another) {
      const message = `More than one person on your team is called ${who.trim()}. Use an e-mail address.`;
      throw new ActionError("ambiguous", message);
    }
    if (found) return found;
  }
  return undefined;
}
