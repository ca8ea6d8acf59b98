import type { IssueShareImport } from "@quillmere/schema/issue-share.ts";
import { uuidV5 } from "./uuid-v5.ts";

/** Shared by every program that derives these ids: another value would give each person a new id. */
const TEAM_PRINCIPAL_NAMESPACE = "3d9e7a52-c1b8-4f06-a2e4-7b5d0c9f8e13";

/** A person's id inside a Local team: the same on all their computers and in each teammate's store. */
export function teamPrincipalId(orgId: string, userId: string): string {
  if (!orgId.trim()) throw new Error("teamPrincipalId needs an org id");
  if (!userId.trim()) throw new Error("teamPrincipalId needs a user id");
  return uuidV5(`${orgId}\0${userId}`, TEAM_PRINCIPAL_NAMESPACE);
}

/** Who says to publish issues, as their team knows them. Older tools say it only by whom the events name. */
export function issuePublisher({
  owner,
  principals,
  team,
}: Pick<IssueShareImport, "owner" | "principals" | "team">): string | undefined {
  if (team) return teamPrincipalId(team.orgId, team.userId);
  const people = principals.filter(({ id, kind }) => kind === "human" && id !== owner);
  return people.length === 1 ? people[0]?.id : undefined;
}
