import type { Environment } from "@quillmere/computer/environment.ts";
import { z } from "zod";
import { TeamList } from "./team-list.ts";

const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
const MOST_RECEIVED = 100;

/** Somebody whom this person let into one session, or took out of it again. */
const SentInvite = z.object({
  inviteId: z.guid(),
  orgId: z.string(),
  sessionId: z.guid(),
  title: z.string().optional(),
  at: z.string(),
  /** Null while the person is not on the team: then the address tells who it is. */
  userId: z.string().nullable(),
  email: z.string().nullable(),
  name: z.string(),
  /** "told": their computer has it. "removed": they stay out until they are invited again. */
  state: z.enum(["waiting", "told", "removed"]),
});
export type SentInvite = z.infer<typeof SentInvite>;

type Invited = Pick<SentInvite, "userId" | "email">;

/** A teammate let this person into a session of theirs. */
const ReceivedInvite = z.object({
  inviteId: z.guid(),
  orgId: z.string(),
  /** The account that it was sent to: another one on this computer does not see it. */
  userId: z.string(),
  sessionId: z.guid(),
  from: z.object({ principalId: z.guid(), name: z.string().nullable() }),
  title: z.string().nullable(),
  /** The session ran when the invite was sent. */
  live: z.boolean(),
  openedAt: z.string().nullable(),
});
export type ReceivedInvite = z.infer<typeof ReceivedInvite>;

const sent = new TeamList("sent-invites", SentInvite);
const received = new TeamList("received-invites", ReceivedInvite);

export function readSentInvites(env: Environment): SentInvite[] {
  return sent.read(env);
}

/** An account tells for certain; an address does for who was not on the team at first. */
export function isSamePerson(one: Invited, other: Invited): boolean {
  if (one.userId !== null && one.userId === other.userId) return true;
  return one.email !== null && one.email.toLowerCase() === other.email?.toLowerCase();
}

/** In the place of an earlier one of the same person for the same session. */
export function saveSentInvite(invite: SentInvite, env: Environment, now: () => number): void {
  sent.change(env, (invites) => [
    ...invites.filter(
      (other) =>
        now() - Date.parse(other.at) < KEPT_MS &&
        !(other.sessionId === invite.sessionId && isSamePerson(other, invite)),
    ),
    invite,
  ]);
}

export function readReceivedInvites(env: Environment): ReceivedInvite[] {
  return received.read(env);
}

/** The same invite may come again; it stays opened. */
export function saveReceivedInvite(invite: ReceivedInvite, env: Environment): void {
  received.change(env, (invites) =>
    invites.some(({ inviteId }) => inviteId === invite.inviteId)
      ? invites
      : [...invites, invite].slice(-MOST_RECEIVED),
  );
}

/** Drops the invites to a session that their sender took back. */
export function dropReceivedInvites(
  { sessionId, from }: { sessionId: string; from: string },
  env: Environment,
): void {
  const isTheirs = (invite: ReceivedInvite) =>
    invite.sessionId === sessionId && invite.from.principalId === from;
  if (!readReceivedInvites(env).some(isTheirs)) return;
  received.change(env, (invites) => invites.filter((invite) => !isTheirs(invite)));
}

export function markInviteOpened(inviteId: string, env: Environment, now: () => number): void {
  const openedAt = new Date(now()).toISOString();
  received.change(env, (invites) =>
    invites.map((invite) => (invite.inviteId === inviteId ? { ...invite, openedAt } : invite)),
  );
}
