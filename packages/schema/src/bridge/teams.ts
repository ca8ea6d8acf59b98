import { z } from "zod";
import { understoodList } from "../understood-list.ts";

const Text = z.string().min(1);
const TextOrNull = Text.nullable().catch(null);

export interface LocalTeam {
  orgId: string;
  name: string;
  /** The signed-in person administers it. */
  admin: boolean;
}

/** The Local team as this computer's files say. */
export interface LocalTeamView {
  signedIn: boolean;
  team: (LocalTeam & { members: number | null }) | null;
  /** Every Local team of the person. */
  teams: LocalTeam[];
}

export const TeamMember = z.object({
  userId: Text,
  principalId: TextOrNull,
  name: Text,
  email: TextOrNull,
  role: z.enum(["admin", "member"]).catch("member"),
  joinedAt: TextOrNull,
  /** A computer of theirs takes part in the team's relay. */
  connected: z.boolean().catch(false),
});
export type TeamMember = z.infer<typeof TeamMember>;

/** An invitation that a team sent, Local or hosted. */
export const LocalTeamInvitation = z.object({ id: Text, email: Text, createdAt: TextOrNull });
export type LocalTeamInvitation = z.infer<typeof LocalTeamInvitation>;

/**
 * The file of a Local team's members that the daemon keeps. Its reader also checks that the team
 * and the account are the ones it asks for. Only admins get to see invitations.
 */
export const TeamMembersCache = z
  .object({
    v: z.literal(1),
    orgId: Text,
    fetchedAt: Text,
    /** The account that the list was read as. */
    readAs: Text,
    admin: z.boolean().catch(false),
    members: understoodList(TeamMember),
    /** Who was a member before: their work keeps their name. */
    left: understoodList(TeamMember).catch([]),
    invitations: understoodList(LocalTeamInvitation).nullable().catch(null),
  })
  .transform((cache) => ({ ...cache, invitations: cache.admin ? cache.invitations : null }));
export type TeamMembersCache = z.infer<typeof TeamMembersCache>;

/** Who is on the team in view. */
export type LocalTeamMembersView = Omit<TeamMembersCache, "v" | "readAs" | "left">;

/** An invitation that waits for the signed-in person. */
export interface WaitingInvitation {
  id: string;
  orgId: string;
  /** The team's name. */
  team: string;
  email: string;
}
