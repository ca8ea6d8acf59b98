import { randomUUID } from "node:crypto";
import type { TeamActions } from "@quillmere/api-client/daemon-actions.ts";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import type { TeamMember } from "@quillmere/schema/bridge/teams.ts";
import { EMAIL } from "@quillmere/schema/ids.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { ActionError } from "../actions/action.ts";
import { findTeammate, teammateCalled } from "./find-teammate.ts";
import type { Guests } from "./hosting/guests.ts";
import type { OwnSessions, ToldSession } from "./hosting/own-sessions.ts";
import type { SharedRepositories } from "./hosting/shared-repositories.ts";
import type { TeamDevice } from "./relay/team-relay.ts";
import {
  dropReceivedInvites,
  isSamePerson,
  readSentInvites,
  type SentInvite,
  saveReceivedInvite,
  saveSentInvite,
} from "./session-invites.ts";
import { type TeamOfPerson, teammates } from "./team-people.ts";
import { readWatchers } from "./watchers.ts";
import { serviceRefusal, UNREACHABLE } from "./words.ts";

type Bodies = { [Name in keyof TeamActions]: TeamActions[Name]["body"] };
type Results = { [Name in keyof TeamActions]: TeamActions[Name]["result"] };

export interface InvitationsOptions extends TeamOfPerson {
  own: OwnSessions;
  shared: SharedRepositories;
  guests: Guests;
  devices(): TeamDevice[];
  send(device: string, message: RelayMessage): Promise<boolean>;
  now(): number;
}

/** Brings people into single sessions of this person, and takes them out again. */
export class Invitations {
  readonly #options: InvitationsOptions;

  constructor(options: InvitationsOptions) {
    this.#options = options;
  }

  async invite({ sessionId, who, title }: Bodies["invite"]): Promise<Results["invite"]> {
    const { own, shared, env, now } = this.#options;
    if (!(await own.isOpenToAll(sessionId))) {
      throw new ActionError("private", "This session is private. Nobody can be invited into it.");
    }
    const session = await this.#recent(sessionId);
    if (session && (await shared.standingOf(sessionId, session.harness)) === "forbidden") {
      throw new ActionError("forbidden", "Your team does not let this session be shared.");
    }
    const member = await findTeammate(who, [this.#options], now);
    if (!member) return this.#inviteToTeam({ sessionId, who, title });
    const { userId, email, name } = member;
    const watcher = readWatchers(env).find((one) => one.userId === userId);
    if (watcher?.right === "none") {
      const command = `quillmere team watchers allow ${name} --steer`;
      throw new ActionError("denied", `You turned joining off for ${name}. Run ${command} first.`);
    }
    const invite = { ...this.#newInvite(sessionId, title), userId, email, name };
    saveSentInvite(invite, env, now);
    return { name, delivered: await this.#deliver(invite, member) };
  }

  /** Who is in a session of this person, and who may come. */
  guests(sessionId: string): Results["guests"]["guests"] {
    const people = teammates(this.#options);
    const here = this.#options.guests.in(sessionId);
    const isHere = (invite: SentInvite) =>
      here.some(({ principalId }) => {
        const member = people.find((one) => one.principalId === principalId);
        return member !== undefined && isSamePerson(invite, member);
      });
    const invited = this.#invitesTo(sessionId).filter((invite) => !isHere(invite));
    return [
      ...here.map(({ name, steer }) => ({
        name: name ?? "A teammate",
        state: "joined" as const,
        steer,
      })),
      ...invited.map((invite) => {
        const isMember = people.some((member) => isSamePerson(invite, member));
        const state = isMember ? ("invited" as const) : ("workspace" as const);
        return { name: invite.name, state, steer: true };
      }),
    ];
  }

  /** Takes somebody out of a session, until they are invited again. */
  async remove({ sessionId, who }: Bodies["remove"]): Promise<Results["remove"]> {
    const { env, now, guests } = this.#options;
    const member = teammateCalled(who, [this.#options]);
    const invite = this.#invitesTo(sessionId).find((one) =>
      member ? isSamePerson(one, member) : one.email?.toLowerCase() === who.trim().toLowerCase(),
    );
    const isHere = guests.in(sessionId).some((guest) => guest.principalId === member?.principalId);
    const person = member ?? invite;
    if (!person || !(isHere || invite)) {
      const name = person?.name ?? who.trim();
      throw new ActionError("not_found", `${name} is not in this session.`, 404);
    }
    const { userId, email, name } = person;
    const removed = { ...this.#newInvite(sessionId, invite?.title), userId, email, name };
    saveSentInvite({ ...removed, state: "removed" }, env, now);
    const principalId = member?.principalId;
    const cut = principalId ? await guests.remove(sessionId, principalId) : 0;
    if (cut === 0) this.#takeBack(sessionId, principalId);
    return { name, cut };
  }

  /** Takes an invite back from each computer of the person that it was sent to. */
  #takeBack(sessionId: string, principalId: string | null | undefined): void {
    const { devices, send } = this.#options;
    for (const device of devices()) {
      if (device.principalId !== principalId) continue;
      void send(device.id, { type: "session.leave", sessionId, reason: "removed" });
    }
  }

  /** To people whose computers were away, or who were not on the team yet. */
  async deliverWaiting(): Promise<void> {
    const { env, orgId } = this.#options;
    const waiting = readSentInvites(env).filter(
      (invite) => invite.orgId === orgId && invite.state === "waiting",
    );
    if (waiting.length === 0) return;
    const people = teammates(this.#options);
    for (const invite of waiting) {
      const member = people.find((one) => isSamePerson(invite, one));
      if (member) await this.#deliver(invite, member);
    }
  }

  receive(
    { principalId, name }: TeamDevice,
    { inviteId, sessionId, title, live }: Extract<RelayMessage, { type: "session.invite" }>,
  ): void {
    const { env, orgId, userId } = this.#options;
    const from = { principalId, name };
    const about = { inviteId, orgId, userId, sessionId, title: title ?? null, live };
    saveReceivedInvite({ ...about, from, openedAt: null }, env);
  }

  /** A teammate took back an invite that this person has. */
  forget({ principalId }: TeamDevice, { sessionId }: { sessionId: string }): void {
    dropReceivedInvites({ sessionId, from: principalId }, this.#options.env);
  }

  async #inviteToTeam({ sessionId, who, title }: Bodies["invite"]): Promise<Results["invite"]> {
    const { env, now } = this.#options;
    const email = who.trim();
    if (!EMAIL.test(email)) {
      throw new ActionError("not_found", `Nobody on your team is called ${email}.`, 404);
    }
    const replayed = await this.#addToTeam(email).catch((cause: Error) => {
      throw serviceRefusal(cause);
    });
    const invited = { userId: null, email, name: email };
    saveSentInvite({ ...this.#newInvite(sessionId, title), ...invited }, env, now);
    return { kind: "workspace", email, replayed };
  }

  /** Answers whether the address was invited already. */
  async #addToTeam(email: string): Promise<boolean> {
    const { env, orgId } = this.#options;
    const api = openHostedApi({ env, workspace: orgId });
    if (!api) throw new Error(UNREACHABLE);
    // Only admins are told who is invited, and only they can invite.
    const { invitations = [] } = await api.client.query("workspace.members");
    if (invitations.some((one) => one.email.toLowerCase() === email.toLowerCase())) return true;
    await api.client.mutate("workspace.invite", { email });
    return false;
  }

  #newInvite(sessionId: string, title: string | undefined) {
    const at = new Date(this.#options.now()).toISOString();
    const { orgId } = this.#options;
    const state = "waiting" as const;
    return {
      inviteId: randomUUID(),
      orgId,
      sessionId,
      title: title?.trim() || undefined,
      at,
      state,
    };
  }

  /** Answers whether one of the person's computers took it. */
  async #deliver(invite: SentInvite, { principalId }: TeamMember): Promise<boolean> {
    const { env, now, devices, send } = this.#options;
    const theirs = devices().filter((device) => device.principalId === principalId);
    if (theirs.length === 0) return false;
    const { inviteId, sessionId, title, at } = invite;
    const session = await this.#recent(sessionId);
    const message = {
      type: "session.invite",
      inviteId,
      sessionId,
      ...(title && { title }),
      ...(session?.harness && { harness: session.harness }),
      live: session?.open ?? false,
      at,
    } as const;
    const taken = await Promise.all(theirs.map(({ id }) => send(id, message)));
    if (!taken.includes(true)) return false;
    saveSentInvite({ ...invite, state: "told" }, env, now);
    return true;
  }

  async #recent(sessionId: string): Promise<ToldSession | undefined> {
    return (await this.#options.own.recent()).find((one) => one.sessionId === sessionId);
  }

  #invitesTo(sessionId: string): SentInvite[] {
    return readSentInvites(this.#options.env).filter(
      (invite) => invite.sessionId === sessionId && invite.state !== "removed",
    );
  }
}
