import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { Refusal } from "@quillmere/backend/refusal.ts";
import { newDeviceKey } from "@quillmere/daemon/team/relay/device-key.ts";
import { RELAY_TEAM_PATH } from "@quillmere/daemon/team/relay/relay-team.ts";
import {
  RELAY_MAX_BODY_CHARS,
  type RelayEnvelope,
  type RelayErrorCode,
  type RelayServerFrame,
} from "@quillmere/schema/relay/frames.ts";
import { WebSocketServer } from "ws";
import { callerOf } from "./callers.ts";
import type { Directory, Workspace } from "./directory.ts";
import type { Issuer } from "./issuer.ts";
import { type Admitted, type RelayDesk, RelaySeat } from "./relay-seat.ts";
import { RelayTeams, type RelayTeamsOptions } from "./relay-teams.ts";

const PLACE = "/relay";
const LOOK_MS = 250;
/** Far beyond any frame: such a connection is cut without a word. */
const MOST_BYTES = 4 * RELAY_MAX_BODY_CHARS;

interface HeldMessage {
  to: string;
  deliver(): void;
}

export interface RelayOptions extends RelayTeamsOptions {
  directory: Directory;
  issuer: Issuer;
  /** The service's address. */
  url(): string;
}

/**
 * Forwards sealed envelopes between the devices of a Local team. Only registered devices of its
 * present members come in.
 */
export class Relay implements RelayDesk {
  readonly key = newDeviceKey();
  readonly teams: RelayTeams;
  readonly #options: RelayOptions;
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MOST_BYTES });
  readonly #seats = new Set<RelaySeat>();
  /** What each seated team was told last. */
  readonly #told = new Map<Workspace, number>();
  readonly #looks: NodeJS.Timeout;
  /** What waits for sleeping devices. */
  #held: HeldMessage[] | undefined;

  constructor(options: RelayOptions) {
    this.#options = options;
    this.teams = new RelayTeams(options);
    this.#looks = setInterval(() => void this.#look().catch(() => undefined), LOOK_MS);
  }

  stop(): void {
    clearInterval(this.#looks);
    this.hangUp();
  }

  /** Every connection is lost, as when the network goes. Devices may come back at once. */
  hangUp(): void {
    for (const client of this.#sockets.clients) client.terminate();
  }

  /** Every device sleeps: it is still seated, and hears what it is sent once it wakes. */
  fallAsleep(): { heldFor(device: string): number; wake(): void } {
    const held: HeldMessage[] = [];
    this.#held = held;
    return {
      heldFor: (device) => held.filter(({ to }) => to === device).length,
      wake: () => {
        this.#held = undefined;
        for (const { deliver } of held) deliver();
      },
    };
  }

  /** Answers a team's members where its relay is and who takes part. */
  async answer(request: Request): Promise<Response | undefined> {
    const { pathname } = new URL(request.url);
    if (request.method !== "GET" || pathname !== RELAY_TEAM_PATH) return undefined;
    const { directory, issuer, url } = this.#options;
    try {
      const bearer = /^Bearer (.+)$/i.exec(request.headers.get("authorization") ?? "")?.[1];
      const named = request.headers.get("x-quillmere-workspace") ?? undefined;
      const { workspace } = callerOf({ bearer, workspace: named }, issuer, directory);
      if (!workspace.isLocalTeam) return Response.json({}, { status: 404 });
      const address = `${url().replace("http", "ws")}${PLACE}`;
      const endpoint = { url: address, relayKey: this.key.publicKey };
      return Response.json({ endpoint, ...(await this.teams.read(workspace)) });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const status = error.code === "UNAUTHORIZED" ? 401 : 403;
      return Response.json({ message: error.message }, { status });
    }
  }

  /** A request to go on as a socket. */
  take(request: IncomingMessage, stream: Duplex, head: Buffer): void {
    if (request.url !== PLACE) {
      stream.destroy();
      return;
    }
    this.#sockets.handleUpgrade(request, stream, head, (socket) => new RelaySeat(socket, this));
  }

  async admit(tenantId: string, deviceId: string): Promise<Admitted | RelayErrorCode> {
    const team = this.teams.teamOf(tenantId);
    if (!team) return "unknown_device";
    const { roster } = await this.teams.read(team);
    const device = roster.devices.find((one) => one.deviceId === deviceId);
    if (!device) return "unknown_device";
    return device.revokedAt ? "revoked" : { team, publicKey: device.publicKey };
  }

  seated(seat: RelaySeat): string[] {
    const others = this.#teammatesOf(seat);
    const before = others.find(({ device }) => device === seat.device);
    this.#seats.add(seat);
    before?.refuse("replaced");
    const present = others.filter((other) => other !== before);
    for (const other of present) {
      other.tell({ t: "presence", device: seat.device, state: "online" });
    }
    return present.map(({ device }) => device);
  }

  left(seat: RelaySeat): void {
    this.#seats.delete(seat);
    const others = this.#teammatesOf(seat);
    if (others.some(({ device }) => device === seat.device)) return;
    for (const other of others) {
      other.tell({ t: "presence", device: seat.device, state: "offline" });
    }
  }

  async send(envelope: RelayEnvelope): Promise<RelayServerFrame> {
    const { id, team, to } = envelope;
    const admitted = await this.admit(team, to);
    const seat = [...this.#seats].find(
      ({ device, team: seated }) => device === to && seated?.tenantId === team,
    );
    if (typeof admitted === "string") {
      const reason = admitted === "revoked" ? "revoked" : "not_in_team";
      return { t: "undeliverable", id, to, reason };
    }
    if (!seat) return { t: "undeliverable", id, to, reason: "offline" };
    const deliver = () => seat.tell({ t: "deliver", envelope });
    if (this.#held) this.#held.push({ to, deliver });
    else deliver();
    return { t: "accepted", id };
  }

  #teammatesOf({ team }: RelaySeat): RelaySeat[] {
    return [...this.#seats].filter((other) => other.team === team);
  }

  /** Tells the devices of each team when its roster changed, and sends away who is not in it. */
  async #look(): Promise<void> {
    const seats = Map.groupBy(this.#seats, ({ team }) => team);
    for (const [team, seated] of seats) {
      if (!team) continue;
      const { version, devices } = (await this.teams.read(team)).roster;
      if (this.#told.get(team) === version) continue;
      this.#told.set(team, version);
      for (const seat of seated) {
        const known = devices.find(({ deviceId }) => deviceId === seat.device);
        if (!known) seat.refuse("unknown_device");
        else if (known.revokedAt) seat.refuse("revoked");
        else seat.tell({ t: "roster", version });
      }
    }
  }
}
