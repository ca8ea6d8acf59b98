import { isSamePerson, readSentInvites, type SentInvite } from "../session-invites.ts";
import { type TeamOfPerson, teammates } from "../team-people.ts";
import { type WatcherRight, watcherRight } from "../watchers.ts";

/**
 * What a teammate may do in one of this person's sessions. An invite opens the session that it
 * names, also of a repository that is not shared; who was denied stays out all the same.
 */
export function rightIn(
  sessionId: string,
  principalId: string,
  { isShared, ...team }: TeamOfPerson & { isShared: boolean },
): WatcherRight {
  const right = watcherRight(principalId, team.orgId, team.env);
  const invite = inviteTo(sessionId, principalId, team);
  if (right === "none" || invite?.state === "removed") return "none";
  if (invite) return "steer";
  return isShared ? right : "none";
}

function inviteTo(
  sessionId: string,
  principalId: string,
  team: TeamOfPerson,
): SentInvite | undefined {
  const member = teammates(team).find((one) => one.principalId === principalId);
  if (!member) return undefined;
  return readSentInvites(team.env).find(
    (invite) =>
      invite.sessionId === sessionId && invite.orgId === team.orgId && isSamePerson(invite, member),
  );
}
