import {
  localTeamCall,
  type ReceivedInvite,
  type TeamActions,
} from "@quillmere/api-client/daemon-actions.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { UUID } from "@quillmere/schema/ids.ts";
import type { Route } from "@quillmere/schema/places.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import type { SpokenResult } from "../../shared/bridge.ts";
import { type InviteCommand, inviteCommand } from "../../shared/invite-command.ts";
import { guestLines, inviteLine, removeLine, usageOf } from "./invite-words.ts";

const CALL_LIMIT_MS = 20_000;
const WHO_MAX = 320;
const TITLE_MAX = 200;

/** An invitation into a teammate's session, as a notification tells it. */
export interface InviteNotice {
  inviteId: string;
  sessionId: string;
  /** Who runs the session. */
  owner: string | undefined;
  title: string;
  body: string;
}

/** Brings teammates into the person's sessions, and tells them of sessions they are invited into. */
export class SessionInvitesService {
  readonly #env: Environment;
  readonly #told = new Set<string>();

  constructor({ env }: { env: Environment }) {
    this.#env = env;
  }

  /** Carries out a command typed under a session. Never fails: a refusal is a sentence too. */
  async command(sessionId: unknown, text: unknown, title: unknown): Promise<SpokenResult> {
    if (typeof sessionId !== "string" || !UUID.test(sessionId) || typeof text !== "string") {
      return { ok: false, message: "Name the session." };
    }
    const command = inviteCommand(text);
    if (!command) return { ok: false, message: "That is not /invite, /guests or /remove." };
    if (command.kind !== "guests" && (command.who === "" || command.who.length > WHO_MAX)) {
      return { ok: false, message: usageOf(command.kind) };
    }
    try {
      return { ok: true, message: await this.#carryOut(command, sessionId, title) };
    } catch (error) {
      const message = sentenceOf(error) || "The Quillmere Local daemon did not answer.";
      return { ok: false, message };
    }
  }

  /** The invitations that were not told before in this run of the app. */
  async fresh(): Promise<InviteNotice[]> {
    try {
      const { invites } = await this.#call("invites", {});
      const untold = invites.filter(
        ({ inviteId, openedAt }) => openedAt === null && !this.#told.has(inviteId),
      );
      for (const { inviteId } of untold) this.#told.add(inviteId);
      return untold.map(noticeOf);
    } catch {
      // No daemon, or one of another version: the next look asks again.
      return [];
    }
  }

  /** The person clicked a notice: answers what to show them. */
  async open({ inviteId, sessionId, owner }: InviteNotice): Promise<Route> {
    await this.#call("invite-opened", { inviteId }).catch(() => {});
    return owner ? { kind: "shared-session", owner, id: sessionId } : { kind: "sessions" };
  }

  async #carryOut(command: InviteCommand, sessionId: string, title: unknown): Promise<string> {
    switch (command.kind) {
      case "guests":
        return guestLines((await this.#call("guests", { sessionId })).guests);
      case "remove":
        return removeLine(await this.#call("remove", { sessionId, who: command.who }));
      case "invite": {
        const known = typeof title === "string" && title ? title.slice(0, TITLE_MAX) : undefined;
        const body = { sessionId, who: command.who, ...(known && { title: known }) };
        return inviteLine(await this.#call("invite", body));
      }
    }
  }

  #call<Action extends keyof TeamActions>(
    action: Action,
    body: TeamActions[Action]["body"],
  ): Promise<TeamActions[Action]["result"]> {
    return localTeamCall(action, body, { env: this.#env, timeoutMs: CALL_LIMIT_MS });
  }
}

function noticeOf(invite: ReceivedInvite): InviteNotice {
  const { inviteId, sessionId, fromName, title, live, state, from } = invite;
  const session = title ? `"${title}"` : "their session";
  return {
    inviteId,
    sessionId,
    owner: UUID.test(from?.principalId ?? "") ? from.principalId : undefined,
    title: `${fromName || "A teammate"} invited you into ${session}`,
    body:
      !live || state === "ended"
        ? "It has ended. Click to open what they published in Quillmere."
        : "Click to open it in Quillmere, where you can follow it and steer their agent.",
  };
}
