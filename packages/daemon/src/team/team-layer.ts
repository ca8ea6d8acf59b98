import { setTimeout as sleep } from "node:timers/promises";
import { teamPrincipalId } from "@quillmere/api-client/team-principal.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { Schedule } from "../jobs/schedule.ts";
import type { LocalStores } from "../threads/local-stores.ts";
import { HeardSessions } from "./following/heard-sessions.ts";
import { JoinedSessions } from "./following/joined-sessions.ts";
import { Guests } from "./hosting/guests.ts";
import { OwnSessions } from "./hosting/own-sessions.ts";
import { PresenceTeller } from "./hosting/presence-teller.ts";
import { SharedRepositories } from "./hosting/shared-repositories.ts";
import { Invitations } from "./invitations.ts";
import { KeyExchange } from "./key-exchange.ts";
import { declined } from "./relay/declined.ts";
import { OwnDevice } from "./relay/own-device.ts";
import { type TeamDevice, TeamRelay } from "./relay/team-relay.ts";
import type { TeamOfPerson } from "./team-people.ts";

/**
 * So long an answer waits until the relay has let this computer in or refused it. The app waits for 8 seconds.
 */
const SETTLING_MS = 5_000;
const TELL_MS = 1_500;
const INVITES_MS = 5_000;
const KEYS_MS = 30_000;

export interface TeamLayerOptions extends TeamOfPerson {
  /** The person's own name. */
  name: string | null;
  apiUrl: string;
  stores: LocalStores;
  /** What teammates' computers tell of their sessions now, for one workspace. */
  onPresence(workspaceId: string, told: AttentionPresence[]): void;
  /** Its people are to be read anew. */
  onTeamChange(): void;
  now(): number;
  log(line: string): void;
}

/** One team's live sessions: the person's own for their teammates, and theirs for the person. */
export class TeamLayer {
  readonly heard: HeardSessions;
  readonly joined: JoinedSessions;
  readonly own: OwnSessions;
  readonly invitations: Invitations;
  /** The person in the team. */
  readonly me: { principalId: string; name: string | null };
  readonly #relay: TeamRelay;
  readonly #guests: Guests;
  readonly #teller: PresenceTeller;
  readonly #keys: KeyExchange;
  readonly #shared: SharedRepositories;
  readonly #schedule: Schedule;
  readonly #log: (line: string) => void;
  readonly #now: () => number;
  readonly #onPresence: TeamLayerOptions["onPresence"];

  constructor(options: TeamLayerOptions) {
    const { orgId, userId, name, log, now } = options;
    this.#log = log;
    this.#now = now;
    this.#onPresence = options.onPresence;
    this.me = { principalId: teamPrincipalId(orgId, userId), name };
    const device = new OwnDevice(options);
    this.#relay = new TeamRelay({
      ...options,
      ownDevice: () => device.read(),
      onMessage: (from, message) => void this.#take(from, message).catch(this.#tellFault),
      onLeaving: (id) => this.#lose(id),
    });
    const send = (to: string, message: RelayMessage) => this.#relay.send(to, message);
    const devices = () => this.#relay.devices;
    const policy = () => this.#relay.policy;
    const parts = { ...options, me: this.me, send, devices, policy };
    this.own = new OwnSessions(parts);
    this.#shared = new SharedRepositories(parts);
    const sharing = { ...parts, own: this.own, shared: this.#shared };
    this.#teller = new PresenceTeller(sharing);
    this.#guests = new Guests({ ...sharing, onDismiss: (id) => this.#teller.forget(id) });
    this.#keys = new KeyExchange(sharing);
    this.invitations = new Invitations({ ...sharing, guests: this.#guests });
    this.heard = new HeardSessions(now);
    this.joined = new JoinedSessions({
      ...parts,
      nameOf: (principalId) => this.#relay.nameOf(principalId),
      devicesFor: (sessionId, principalId) => this.#devicesFor(sessionId, principalId),
    });
    this.#schedule = new Schedule(log);
    this.#schedule.every(TELL_MS, "Live sessions", async () => {
      this.joined.leaveUnread();
      await this.#teller.tell();
    });
    this.#schedule.every(INVITES_MS, "Session invites", () => this.invitations.deliverWaiting());
    this.#schedule.every(KEYS_MS, "Team keys", () => this.#keys.ask());
  }

  get isOnline(): boolean {
    return this.#relay.isOnline;
  }

  /** Teammates' computers: a team key that is missing here comes from one of them. */
  get devices(): { online: number; offline: number } {
    return this.#relay.countDevicesOfOthers(this.me.principalId);
  }

  get people(): { principalId: string; name: string | null }[] {
    return this.#relay.people;
  }

  /** Refuses where the service has no relay for this team, and while nobody knows. */
  async settled(): Promise<void> {
    await Promise.race([this.#relay.settled, sleep(SETTLING_MS, undefined, { ref: false })]);
    if (this.#relay.problem) throw this.#relay.problem;
  }

  async stop(): Promise<void> {
    this.#guests.stop();
    this.#relay.stop();
    await this.#schedule.stop();
    this.#shared.close();
  }

  async #take(from: TeamDevice, message: RelayMessage): Promise<unknown> {
    switch (message.type) {
      case "team.attention":
        // A person's own computers are no teammates.
        if (from.principalId === this.me.principalId) return;
        this.heard.hear(from, message.presence);
        this.joined.welcome(from, message.presence);
        return this.#tellStores();
      case "session.join":
        return this.#guests.join(from, message);
      case "session.steer":
        return this.#guests.steer(from, message);
      case "session.leave":
        if (message.reason === "left") this.#guests.leave(from.id, message.sessionId);
        if (message.reason === "removed") this.invitations.forget(from, message);
        return this.joined.take(from, message);
      case "session.joined":
      case "session.frame":
      case "session.activity":
        return this.joined.take(from, message);
      case "session.invite":
        return this.invitations.receive(from, message);
      case "share.key.request":
        return this.#keys.answer(from, message);
      case "share.key.grant":
        return this.#keys.take(from, message);
      default: {
        const answer = declined(message, new Date(this.#now()).toISOString());
        return answer && this.#relay.send(from.id, answer);
      }
    }
  }

  readonly #tellFault = (error: Error) => this.#log(`Live sessions: ${error.stack}`);

  #lose(deviceId: string): void {
    this.heard.lose(deviceId);
    this.#tellStores();
    this.joined.lose(deviceId);
    this.#guests.forget(deviceId);
    this.#teller.forget(deviceId);
  }

  /** The queue of what needs attention shows teammates' sessions too. */
  #tellStores(): void {
    const told = this.heard.told();
    for (const { workspaceId } of this.own.places()) this.#onPresence(workspaceId, told);
  }

  /** The computer that told of the session, else all that the person has there. */
  #devicesFor(sessionId: string, principalId: string): TeamDevice[] {
    const theirs = this.#relay.devices.filter((device) => device.principalId === principalId);
    const teller = this.heard.deviceOf(sessionId, principalId);
    const runsIt = theirs.filter(({ id }) => id === teller);
    return runsIt.length > 0 ? runsIt : theirs;
  }
}
