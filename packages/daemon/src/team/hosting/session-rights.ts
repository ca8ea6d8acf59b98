import { isSamePerson, readSentInvites } from "../session-invites.ts";
import { type TeamOfPerson, teammates } from "../team-people.ts";
import { readWatchers, rightOf, type WatcherRight } from "../watchers.ts";
import type { Standing } from "./shared-repositories.ts";

interface Hosted {
  sessionId: string;
  standing: Standing;
}

/** What a teammate may do in one of this person's sessions. */
type Rights = (principalId: string, session: Hosted) => WatcherRight;

/**
 * As this person's files say now. An invite opens the session that it names, also of a repository
 * that is not shared; who was denied stays out all the same.
 */
export function readRights(team: TeamOfPerson): Rights {
  const watchers = readWatchers(team.env);
  const people = teammates(team);
  const invites = readSentInvites(team.env).filter(({ orgId }) => orgId === team.orgId);
  return (principalId, { sessionId, standing }) => {
    if (standing === "forbidden") return "none";
    const right = rightOf(principalId, team.orgId, watchers);
    const member = people.find((one) => one.principalId === principalId);
    const invite = invites.find(
      (one) => one.sessionId === sessionId && member && isSamePerson(one, member),
    );
    if (right === "none" || invite?.state === "removed") return "none";
    if (invite) return "steer";
    return standing === "shared" ? right : "none";
  };
}
