import { randomBytes, timingSafeEqual } from "node:crypto";
import type { DeviceKey } from "@quillmere/daemon/team/relay/device-key.ts";
import { relayProof } from "@quillmere/daemon/team/relay/relay-proof.ts";
import {
  RELAY_MAX_BODY_CHARS,
  RelayClientFrame,
  type RelayEnvelope,
  type RelayErrorCode,
  type RelayServerFrame,
} from "@quillmere/schema/relay/frames.ts";
import type { WebSocket } from "ws";
import type { Workspace } from "./directory.ts";

/** A device pings more often. */
const IDLE_MS = 60_000;
const VERSIONS = [1];
/** A full body with the rest of its frame. */
const MOST_CHARS = RELAY_MAX_BODY_CHARS + 2048;

/** What a seat asks the relay. */
export interface RelayDesk {
  key: DeviceKey;
  /** The device's public key, or why it may not come in. */
  admit(team: string, device: string): Promise<Admitted | RelayErrorCode>;
  /** It is in: answers who else is there. */
  seated(seat: RelaySeat): string[];
  send(envelope: RelayEnvelope): Promise<RelayServerFrame>;
  left(seat: RelaySeat): void;
}

export interface Admitted {
  team: Workspace;
  publicKey: string;
}

/** One device at the relay, from its "hello" on. It is let in when it proves that it has its key. */
export class RelaySeat {
  team: Workspace | undefined;
  device = "";
  readonly #socket: WebSocket;
  readonly #desk: RelayDesk;
  readonly #nonce = randomBytes(32).toString("base64url");
  #publicKey = "";
  #isIn = false;
  #idle: NodeJS.Timeout | undefined;

  constructor(socket: WebSocket, desk: RelayDesk) {
    this.#socket = socket;
    this.#desk = desk;
    this.#waitForWord();
    let before = Promise.resolve();
    socket.on("message", (data) => {
      if (socket.readyState === socket.OPEN) this.#waitForWord();
      before = before.then(() => this.#hear(String(data))).catch(() => this.refuse("bad_frame"));
    });
    socket.on("error", () => socket.terminate());
    socket.on("close", () => this.#leave());
  }

  tell(frame: RelayServerFrame): void {
    this.#socket.send(JSON.stringify(frame));
  }

  /** Says why and closes the connection. Its end is not waited for: the device may be gone. */
  refuse(code: RelayErrorCode): void {
    this.tell({ t: "error", code, ...(code === "version" && { supported: VERSIONS }) });
    this.#socket.close();
    this.#leave();
  }

  #leave(): void {
    clearTimeout(this.#idle);
    if (this.#isIn) this.#desk.left(this);
    this.#isIn = false;
  }

  async #hear(text: string): Promise<void> {
    if (this.#socket.readyState !== this.#socket.OPEN) return;
    if (text.length > MOST_CHARS) return this.refuse("too_large");
    const said = JSON.parse(text);
    if (said?.t === "hello" && !VERSIONS.includes(said.v)) return this.refuse("version");
    const frame = RelayClientFrame.parse(said);
    switch (frame.t) {
      case "hello":
        // Once let in, it could pass for another device.
        if (this.team) return this.refuse("bad_frame");
        return this.#challenge(frame.team, frame.device);
      case "auth":
        return this.#letIn(frame.proof);
      case "ping":
        return this.tell({ t: "pong" });
      case "send": {
        if (!this.#isIn) return this.refuse("not_ready");
        const { from, team } = frame.envelope;
        const isOwn = from === this.device && team === this.team?.tenantId;
        if (!isOwn) return this.refuse("spoofed");
        return this.tell(await this.#desk.send(frame.envelope));
      }
    }
  }

  async #challenge(team: string, device: string): Promise<void> {
    const admitted = await this.#desk.admit(team, device);
    if (typeof admitted === "string") return this.refuse(admitted);
    this.team = admitted.team;
    this.device = device;
    this.#publicKey = admitted.publicKey;
    this.tell({ t: "challenge", nonce: this.#nonce, relayKey: this.#desk.key.publicKey });
  }

  #letIn(proof: string): void {
    if (!this.team) {
      this.refuse("not_ready");
      return;
    }
    const challenge = { team: this.team.tenantId, device: this.device, nonce: this.#nonce };
    const expected = relayProof(this.#desk.key, this.#publicKey, challenge);
    // Both have 32 bytes.
    if (timingSafeEqual(Buffer.from(proof), Buffer.from(expected))) {
      this.#isIn = true;
      this.tell({ t: "ready", online: this.#desk.seated(this) });
    } else {
      this.refuse("auth_failed");
    }
  }

  #waitForWord(): void {
    clearTimeout(this.#idle);
    this.#idle = setTimeout(() => this.refuse("idle"), IDLE_MS);
  }
}
