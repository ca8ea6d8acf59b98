import { randomBytes } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import {
  RELAY_MAX_BODY_CHARS,
  type RelayEnvelope,
  RelayHandshakeNote,
} from "@quillmere/schema/relay/frames.ts";
import { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import type { DeviceKey } from "./device-key.ts";
import { type Opening, openChannel, readOpening, seal, unseal } from "./noise.ts";
import { newEnvelopeId } from "./relay-connection.ts";

/** The longest message, in bytes of its JSON: sealed and as base64url it must fit into a body. */
export const MESSAGE_BYTES = (RELAY_MAX_BODY_CHARS / 4) * 3 - 16;

const ANSWER_MS = 10_000;
/** Opened by a device and not used yet. More are somebody's mistake. */
const UNUSED_CHANNELS = 4;

export interface SealedPostOptions {
  team: string;
  device: string;
  key: DeviceKey;
  /** Whether the envelope was handed on. */
  carry(envelope: RelayEnvelope): Promise<boolean>;
  /** The registered key of a teammate's device that is not revoked. */
  keyOf(device: string): string | undefined;
  onMessage(device: string, message: RelayMessage): void;
  now(): number;
}

/** A channel that this device opened. Messages go one way: the other device opens its own. */
interface Outgoing {
  opening: Opening;
  /** Settles with nothing when the other device does not answer. */
  answered: PromiseWithResolvers<{ key: Buffer; receiver: string } | undefined>;
  count: number;
}

interface Incoming {
  device: string;
  key: Buffer;
  /** The next message has at least this number; an old one that comes again is refused. */
  nextCount: number;
}

/** Messages between this device and teammates' ones, sealed so that the relay cannot read them. */
export class SealedPost {
  readonly #options: SealedPostOptions;
  /** By device. */
  readonly #outgoing = new Map<string, Outgoing & { sender: string }>();
  /** By our own index. */
  readonly #incoming = new Map<string, Incoming>();

  constructor(options: SealedPostOptions) {
    this.#options = options;
  }

  /** In the order of the calls. Answers whether the other device was there to take it. */
  async send(device: string, message: RelayMessage): Promise<boolean> {
    const text = Buffer.from(JSON.stringify(message));
    if (text.length > MESSAGE_BYTES) throw new Error(`A ${message.type} is too long to be sent.`);
    const channel = this.#outgoing.get(device) ?? this.#open(device);
    const answer = await channel?.answered.promise;
    if (!channel || !answer) return false;
    const counter = channel.count;
    channel.count += 1;
    const body = seal(answer.key, counter, text).toString("base64url");
    const isTaken = await this.#carry(device, {
      kind: "data",
      receiver: answer.receiver,
      counter,
      body,
    });
    if (!isTaken) this.forget(device);
    return isTaken;
  }

  /** What the relay delivered. Whatever does not open under a teammate's key is dropped. */
  take(envelope: RelayEnvelope): void {
    const { team, device } = this.#options;
    if (envelope.team !== team || envelope.to !== device) return;
    try {
      if (envelope.kind === "init") this.#answer(envelope);
      else if (envelope.kind === "resp") this.#finish(envelope);
      else this.#read(envelope);
    } catch {
      // Not theirs, or changed on its way.
    }
  }

  /** The other device has gone or come anew: it knows nothing of our channel any more. */
  forget(device: string): void {
    this.#outgoing.get(device)?.answered.resolve(undefined);
    this.#outgoing.delete(device);
  }

  /** The relay is gone, and all channels with it. */
  close(): void {
    for (const device of this.#outgoing.keys()) this.forget(device);
  }

  #open(device: string): (Outgoing & { sender: string }) | undefined {
    const { key, keyOf, now } = this.#options;
    const peer = keyOf(device);
    if (!peer) return undefined;
    const sentAt = new Date(now()).toISOString();
    const note = JSON.stringify({ type: "handshake", sentAt } satisfies RelayHandshakeNote);
    const context = this.#context(this.#options.device, device);
    const opening = openingTo(key, peer, { context, note });
    if (!opening) return undefined;
    const sender = newIndex();
    const answered = Promise.withResolvers<{ key: Buffer; receiver: string } | undefined>();
    const channel = { opening, answered, sender, count: 0 };
    this.#outgoing.set(device, channel);
    const body = opening.request.toString("base64url");
    const giveUp = () => {
      if (this.#outgoing.get(device) === channel) this.forget(device);
    };
    void this.#carry(device, { kind: "init", sender, body }).then((isTaken) => {
      if (!isTaken) giveUp();
    });
    const isAnswered = answered.promise.then(() => true);
    void Promise.race([isAnswered, sleep(ANSWER_MS, false, { ref: false })]).then((inTime) => {
      if (!inTime) giveUp();
    });
    return channel;
  }

  #answer({ from, sender: receiver, body }: Extract<RelayEnvelope, { kind: "init" }>): void {
    const { key, device, keyOf } = this.#options;
    const context = this.#context(from, device);
    const request = readOpening(key, context, Buffer.from(body, "base64url"));
    if (request.peer !== keyOf(from)) return;
    RelayHandshakeNote.parse(JSON.parse(request.note.toString()));
    const { reply, key: channelKey } = request.accept();
    const sender = newIndex();
    this.#dropUnused(from);
    this.#incoming.set(sender, { device: from, key: channelKey, nextCount: 0 });
    void this.#carry(from, { kind: "resp", sender, receiver, body: reply.toString("base64url") });
  }

  #finish({ from, sender, receiver, body }: Extract<RelayEnvelope, { kind: "resp" }>): void {
    const channel = this.#outgoing.get(from);
    if (channel?.sender !== receiver) return;
    const key = channel.opening.finish(Buffer.from(body, "base64url"));
    channel.answered.resolve({ key, receiver: sender });
  }

  #read({ from, receiver, counter, body }: Extract<RelayEnvelope, { kind: "data" }>): void {
    const channel = this.#incoming.get(receiver);
    if (channel?.device !== from || counter < channel.nextCount) return;
    // Somebody may have been removed from the team since.
    if (!this.#options.keyOf(from)) return;
    const text = unseal(channel.key, counter, Buffer.from(body, "base64url"));
    if (channel.nextCount === 0) this.#keepOnly(receiver, from);
    channel.nextCount = counter + 1;
    const message = RelayMessage.safeParse(JSON.parse(text.toString())).data;
    if (message) this.#options.onMessage(from, message);
  }

  /** The first message on a new channel shows that the other device really opened it. */
  #keepOnly(index: string, device: string): void {
    for (const [other, channel] of this.#incoming) {
      if (other !== index && channel.device === device) this.#incoming.delete(other);
    }
  }

  #dropUnused(device: string): void {
    const unused = [...this.#incoming].filter(
      ([, channel]) => channel.device === device && channel.nextCount === 0,
    );
    for (const [index] of unused.slice(0, 1 - UNUSED_CHANNELS)) this.#incoming.delete(index);
  }

  #context(opener: string, answerer: string): string {
    return [this.#options.team, opener, answerer].join("\n");
  }

  #carry(to: string, part: EnvelopePart): Promise<boolean> {
    const { team, device } = this.#options;
    return this.#options.carry({ v: 1, id: newEnvelopeId(), team, from: device, to, ...part });
  }
}

type EnvelopePart =
  | { kind: "init"; sender: string; body: string }
  | { kind: "resp"; sender: string; receiver: string; body: string }
  | { kind: "data"; receiver: string; counter: number; body: string };

/** Nothing for a key that somebody registered and that is none. */
function openingTo(...given: Parameters<typeof openChannel>): Opening | undefined {
  try {
    return openChannel(...given);
  } catch {
    return undefined;
  }
}

function newIndex(): string {
  return randomBytes(8).toString("base64url");
}
