import { isNotWorkspaceMember } from "@quillmere/api-client/client-errors.ts";
import type { TeamMember } from "@quillmere/schema/bridge/teams.ts";
import { firstName } from "@quillmere/schema/words.ts";
import { ActionError } from "../actions/action.ts";
import { refreshMembers } from "./members-files.ts";
import { type TeamOfPerson, teammates } from "./team-people.ts";
import { serviceRefusal } from "./words.ts";

/**
 * The one whom a person means by a name, a first name or an address. People join at any time, and a
 * new team's list may not have been read yet: before anybody is unknown, the service is asked.
 */
export async function findTeammate(
  who: string,
  teams: readonly TeamOfPerson[],
  now: () => number,
): Promise<TeamMember | undefined> {
  const known = teammateCalled(who, teams);
  if (known) return known;
  const refused = await Promise.all(
    teams.map((team) => refreshMembers(team, now).catch((error: Error) => error)),
  );
  const found = teammateCalled(who, teams);
  // That the person has left a team is no failure.
  const failure = refused.find((error) => error && !isNotWorkspaceMember(error));
  if (!found && failure) throw serviceRefusal(failure);
  return found;
}

/** The teammate whom a name or address means, as the lists of members were read last. */
export function teammateCalled(
  who: string,
  teams: readonly TeamOfPerson[],
): TeamMember | undefined {
  const people = new Map(teams.flatMap(teammates).map((person) => [person.userId, person]));
  const wanted = who.trim().toLowerCase();
  const namesOf = [
    ({ email }: TeamMember) => email,
    ({ name }: TeamMember) => name,
    ({ name }: TeamMember) => firstName(name),
  ];
  for (const nameOf of namesOf) {
    const [found, another] = [...people.values()].filter(
      (one) => nameOf(one)?.toLowerCase() === wanted,
    );
    if (another) {
      const message = `More than one person on your team is called ${who.trim()}. Use an e-mail address.`;
      throw new ActionError("ambiguous", message);
    }
    if (found) return found;
  }
  return undefined;
}
