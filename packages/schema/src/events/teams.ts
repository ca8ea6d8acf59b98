import { z } from "zod";
import { TeamPolicy } from "../team-policy.ts";
import { PrincipalRef } from "./envelope.ts";
import { changesMoreThan, filled, inSession, inWorkspace, trimmed } from "./fields.ts";
import { inItem } from "./items.ts";

export const TeamName = trimmed(1, 60);
export type TeamName = z.infer<typeof TeamName>;

const inTeam = { teamId: z.guid(), ...inWorkspace };
const description = z.string().max(4000).optional();

/** `members` founded the team; who came and went later is told by member events. */
export const TeamCreated = z.object({
  ...inTeam,
  name: TeamName,
  description,
  members: z.array(PrincipalRef).max(200).default([]),
});
export type TeamCreated = z.infer<typeof TeamCreated>;

export const TeamUpdated = z
  .object({ ...inTeam, name: TeamName.optional(), description })
  .refine(changesMoreThan(inTeam), { error: "a team update must change at least one field" });
export type TeamUpdated = z.infer<typeof TeamUpdated>;

export const TeamMemberAdded = z.object({ ...inTeam, member: PrincipalRef });
export type TeamMemberAdded = z.infer<typeof TeamMemberAdded>;

export const TeamMemberRemoved = z.object({ ...inTeam, member: PrincipalRef });
export type TeamMemberRemoved = z.infer<typeof TeamMemberRemoved>;

export const TeamArchived = z.object({ ...inTeam, archived: z.boolean().default(true) });
export type TeamArchived = z.infer<typeof TeamArchived>;

export const TeamDeleted = z.object({ ...inTeam, name: filled });
export type TeamDeleted = z.infer<typeof TeamDeleted>;

/** Null: the item is on no team. */
export const ItemTeamSet = z.object({ ...inItem, teamId: z.guid().nullable() });
export type ItemTeamSet = z.infer<typeof ItemTeamSet>;

export const SessionTeamSet = z.object({ ...inSession, teamId: z.guid().nullable() });
export type SessionTeamSet = z.infer<typeof SessionTeamSet>;

/** The whole policy now in force, with one line for each change. */
export const TeamPolicySetPayload = z.strictObject({
  ...inWorkspace,
  policy: TeamPolicy,
  changed: z.array(z.string().min(1).max(400)).min(1).max(2100),
  reason: trimmed(1, 500),
});
export type TeamPolicySetPayload = z.infer<typeof TeamPolicySetPayload>;
