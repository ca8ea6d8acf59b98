import { randomInt } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { countFailure } from "@quillmere/api-client/usage/counts.ts";
import type { RelayTeamPeople } from "@quillmere/schema/relay/devices.ts";
import type { RelayEnvelope, RelayErrorCode } from "@quillmere/schema/relay/frames.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import type { TeamPolicy } from "@quillmere/schema/team-policy.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { ActionError } from "../../actions/action.ts";
import { saveMembersDevices } from "../team-devices.ts";
import { saveTeamPolicy } from "../team-policies.ts";
import type { DeviceKey } from "./device-key.ts";
import { RelayConnection } from "./relay-connection.ts";
import { fetchRelayTeam, type RelayTeam, type RelayTeamSource } from "./relay-team.ts";
import { SealedPost } from "./sealed-post.ts";

const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 30_000;
const ROSTER_PAUSE_MS = 1_000;
/** The pause after such a refusal as `NEEDS_A_PERSON` has. */
const PATIENT_PAUSE_MS = 60_000;

/** Refusals that only a person or an admin can mend: a device that comes back at once gets the same one. */
const NEEDS_A_PERSON = new Set<RelayErrorCode | undefined>([
  "unknown_device",
  "revoked",
  "replaced",
  "version",
]);

/** A computer of a member of the team. */
export interface TeamDevice {
  id: string;
  principalId: string;
  /** What its person is called. */
  name: string | null;
}

/** This computer, as it is registered with the service. */
export interface RelayDevice {
  id: string;
  key: DeviceKey;
}

export interface TeamRelayOptions extends RelayTeamSource {
  /** Fails with a sentence when it has no key that can be used. */
  ownDevice(): Promise<RelayDevice>;
  onMessage(from: TeamDevice, message: RelayMessage): void;
  onLeaving(deviceId: string): void;
  /** Somebody joined the team, left it or has a new computer. */
  onTeamChange(): void;
  now(): number;
  log(line: string): void;
}

interface Link {
  connection: RelayConnection;
  post: SealedPost;
}

/** This computer's place in one team's relay. It comes back by itself whenever it lost it. */
export class TeamRelay {
  readonly #options: TeamRelayOptions;
  readonly #stopping = new AbortController();
  readonly #settled = Promise.withResolvers<void>();
  readonly #online = new Set<string>();
  #team: RelayTeam | undefined;
  #problem: ActionError | undefined;
  #wasOnline = false;
  #link: Link | undefined;
  /** The team has changed since its roster was asked for. */
  #isRosterOld = false;
  #rosterRead: Promise<void> | undefined;

  constructor(options: TeamRelayOptions) {
    this.#options = options;
    void this.#run();
  }

  /** Once it is known whether the relay can be reached. */
  get settled(): Promise<void> {
    return this.#settled.promise;
  }

  /** Why nothing is known of this team. A relay that has gone away for a moment is no reason. */
  get problem(): ActionError | undefined {
    return this.#wasOnline && this.#problem?.code !== "off" ? undefined : this.#problem;
  }

  get isOnline(): boolean {
    return this.#link !== undefined;
  }

  /** Nothing before the service was asked: then nothing may be shared. */
  get policy(): TeamPolicy | undefined {
    return this.#team?.policy;
  }

  /** The team's computers that are there now, this person's other ones among them. */
  get devices(): TeamDevice[] {
    return [...this.#online].flatMap((id) => this.#deviceOf(id) ?? []);
  }

  /** How many computers of others take part, here now or not. */
  countDevicesOfOthers(principalId: string): { online: number; offline: number } {
    const all = this.#team?.roster.devices ?? [];
    const others = all.filter((one) => one.revokedAt === null && one.principalId !== principalId);
    const online = others.filter(({ deviceId }) => this.#online.has(deviceId)).length;
    return { online, offline: others.length - online };
  }

  get people(): RelayTeamPeople["people"] {
    return this.#team?.people.people ?? [];
  }

  nameOf(principalId: string): string | null {
    return this.people.find((person) => person.principalId === principalId)?.name ?? null;
  }

  /** Answers whether that computer took it. */
  async send(deviceId: string, message: RelayMessage): Promise<boolean> {
    return (await this.#link?.post.send(deviceId, message)) ?? false;
  }

  stop(): void {
    this.#stopping.abort();
  }

  async #run(): Promise<void> {
    const { signal } = this.#stopping;
    let pauseMs = FIRST_PAUSE_MS;
    while (!signal.aborted) {
      try {
        const isPassing = await this.#takePart();
        pauseMs = isPassing ? FIRST_PAUSE_MS : PATIENT_PAUSE_MS;
      } catch (error) {
        const problem = problemOf(error);
        const isNew = problem.message !== this.#problem?.message && !signal.aborted;
        if (isNew) this.#options.log(`Live sessions: ${problem.message}`);
        this.#problem = problem;
        const isOff = problem.code === "off";
        pauseMs = isOff ? PATIENT_PAUSE_MS : Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
      }
      this.#settled.resolve();
      const chanceMs = randomInt(Math.ceil(pauseMs / 2));
      await sleep(pauseMs + chanceMs, undefined, { signal }).catch(() => undefined);
    }
    this.#settled.resolve();
  }

  /** From the service's word on the team to the end of the connection. */
  async #takePart(): Promise<boolean> {
    const { env } = this.#options;
    const { signal } = this.#stopping;
    const team = await fetchRelayTeam(this.#options, signal);
    this.#keep(team);
    const device = await this.#options.ownDevice();
    if (signal.aborted) return false;
    const { connection, post } = this.#connect(team, device);
    const close = () => connection.close();
    signal.addEventListener("abort", close);
    try {
      for (const id of await connection.ready) this.#arrive(id);
      this.#link = { connection, post };
      this.#wasOnline = true;
      this.#problem = undefined;
      this.#settled.resolve();
      const { code, isLost } = await connection.ended;
      if (isLost) countFailure("relayDisconnect", { env });
      if (code) this.#options.log(`Live sessions: the relay closed the connection (${code}).`);
      if (!NEEDS_A_PERSON.has(code)) return true;
      // Of whoever was taken off the team the relay knows no device. The service says which it is.
      await fetchRelayTeam(this.#options, signal);
      return false;
    } finally {
      signal.removeEventListener("abort", close);
      connection.close();
      post.close();
      this.#link = undefined;
      for (const id of [...this.#online]) this.#leave(id);
    }
  }

  #connect({ endpoint, roster: { team } }: RelayTeam, { id: device, key }: RelayDevice): Link {
    const { now } = this.#options;
    const post = new SealedPost({
      team,
      device,
      key,
      now,
      carry: (envelope) => connection.carry(envelope),
      keyOf: (id) => this.#recordOf(id)?.publicKey,
      onMessage: (id, message) => {
        const from = this.#deviceOf(id);
        if (from) this.#options.onMessage(from, message);
      },
    });
    const connection = new RelayConnection({
      endpoint,
      team,
      device,
      key,
      now,
      onEnvelope: (envelope) => void this.#deliver(envelope, post),
      onPresence: ({ device: id, state }) => {
        // One that comes anew has forgotten what was agreed on.
        post.forget(id);
        this.#leave(id);
        if (state === "online") this.#arrive(id);
      },
      onRoster: () => this.#renewRoster(),
    });
    return { connection, post };
  }

  #arrive(id: string): void {
    this.#online.add(id);
    if (!this.#recordOf(id)) this.#renewRoster();
  }

  /** A new computer writes as soon as it is there: by then its key may not have been read yet. */
  async #deliver(envelope: RelayEnvelope, post: SealedPost): Promise<void> {
    if (!this.#recordOf(envelope.from)) await this.#rosterRead;
    post.take(envelope);
  }

  #renewRoster(): void {
    this.#isRosterOld = true;
    this.#rosterRead ??= this.#readRoster().finally(() => {
      this.#rosterRead = undefined;
    });
  }

  /** Until the service answers: somebody may be on the team no more. */
  async #readRoster(): Promise<void> {
    const { signal } = this.#stopping;
    while (this.#isRosterOld && !signal.aborted) {
      this.#isRosterOld = false;
      const isRead = await fetchRelayTeam(this.#options, signal)
        .then((team) => this.#renew(team))
        .then(
          () => true,
          () => false,
        );
      if (!isRead && this.#link) {
        this.#isRosterOld = true;
        await sleep(ROSTER_PAUSE_MS, undefined, { signal }).catch(() => undefined);
      }
    }
  }

  #renew(team: RelayTeam): void {
    const known = this.devices;
    this.#keep(team);
    for (const { id } of known) if (!this.#recordOf(id)) this.#leave(id);
  }

  /** A roster that is older than the one at hand was overtaken on its way. */
  #keep(team: RelayTeam): void {
    const known = this.#team?.roster;
    const isOlder = known?.team === team.roster.team && team.roster.version < known.version;
    this.#team = isOlder ? { ...team, roster: known } : team;
    const { orgId, env } = this.#options;
    saveTeamPolicy(orgId, team.policy, env);
    saveMembersDevices(orgId, this.#team, env);
    if (known?.version !== this.#team.roster.version) this.#options.onTeamChange();
  }

  #leave(id: string): void {
    if (this.#online.delete(id)) this.#options.onLeaving(id);
  }

  #recordOf(id: string) {
    const devices = this.#team?.roster.devices ?? [];
    return devices.find(({ deviceId, revokedAt }) => deviceId === id && revokedAt === null);
  }

  #deviceOf(id: string): TeamDevice | undefined {
    const principalId = this.#recordOf(id)?.principalId;
    return principalId ? { id, principalId, name: this.nameOf(principalId) } : undefined;
  }
}

function problemOf(error: unknown): ActionError {
  if (error instanceof ActionError) return error;
  const reason = messageOf(error);
  return new ActionError("unavailable", reason, 503, { cause: error });
}
