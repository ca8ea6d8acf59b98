import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { HeardWatch, TeamActions } from "@quillmere/api-client/daemon-actions.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { ActionError } from "../../actions/action.ts";
import type { StoreGuest } from "../../threads/local-stores.ts";
import type { TeamDevice } from "../relay/team-relay.ts";
import { answersTooLate, atStart, nameIn } from "../words.ts";
import { ownerIsSilent, SessionWatch } from "./session-watch.ts";

const ANSWER_MS = 10_000;
/** Nobody looks at it any more: the app was killed before it could leave. */
const UNREAD_MS = 5 * 60_000;
const LONGEST_STEER = 16_000;

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;
type Outcome = MessageOf<"session.joined">["outcome"];

interface Asked {
  sessionId: string;
  device: TeamDevice;
  answer(outcome: Outcome): void;
}

export interface JoinedSessionsOptions {
  me: StoreGuest;
  /** The computers of a teammate that may run the session. */
  devicesFor(sessionId: string, principalId: string): TeamDevice[];
  nameOf(principalId: string): string | null;
  send(device: string, message: RelayMessage): Promise<boolean>;
  now(): number;
}

/** The sessions of teammates that this person follows. */
export class JoinedSessions {
  readonly #options: JoinedSessionsOptions;
  /** By session. */
  readonly #watches = new Map<string, SessionWatch>();
  /** By request: joins that wait for an answer. */
  readonly #asked = new Map<string, Asked>();

  constructor(options: JoinedSessionsOptions) {
    this.#options = options;
  }

  async join({
    to,
    sessionId,
  }: TeamActions["join"]["body"]): Promise<TeamActions["join"]["result"]> {
    const name = nameIn({ name: this.#options.nameOf(to) });
    const devices = this.#options.devicesFor(sessionId, to);
    if (devices.length === 0) {
      throw new ActionError("offline", `None of ${name}'s devices is online.`);
    }
    const outcomes = await Promise.all(devices.map((device) => this.#ask(device, sessionId)));
    const granted = outcomes.find((outcome) => outcome?.granted);
    if (granted?.granted) {
      return { canSteer: granted.steer, ...(granted.title && { title: granted.title }) };
    }
    if (outcomes.some((outcome) => outcome && !outcome.granted && outcome.reason === "denied")) {
      throw new ActionError("denied", `${atStart(name)} did not let you join this session.`);
    }
    if (outcomes.some((outcome) => outcome)) {
      throw new ActionError("not_live", "That session is not live on its owner's computer.");
    }
    throw answersTooLate(name);
  }

  /** A session that was lost is still held: whoever follows it joins it again. */
  holds(sessionId: string): boolean {
    return this.#watches.has(sessionId);
  }

  /** What came after the events that the caller has. */
  heard(sessionId: string, after: number): HeardWatch {
    const watch = this.#watches.get(sessionId);
    if (!watch) throw new ActionError("not_found", "This session is not joined.", 404);
    return watch.read(after);
  }

  /** Settles when the words stand in the session. */
  async steer(sessionId: string, given: string): Promise<{ messageId: string }> {
    const text = given.trim();
    if (text === "") throw new ActionError("bad_request", "Type a message first.");
    if (text.length > LONGEST_STEER) {
      throw new ActionError("too_long", "That message is too long to send.");
    }
    const watch = this.#watches.get(sessionId);
    if (!watch || watch.hasEnded) throw ownerIsSilent();
    const messageId = watch.idOf(text);
    const posted = watch.posted(messageId, text);
    const message = { type: "session.steer", sessionId, messageId, text } as const;
    void this.#options.send(watch.device.id, message).then((isTaken) => {
      if (!isTaken) watch.end("dropped");
    });
    return posted;
  }

  async leave(sessionId: string): Promise<void> {
    const watch = this.#watches.get(sessionId);
    this.#watches.delete(sessionId);
    if (!watch || watch.hasEnded) return;
    const message = { type: "session.leave", sessionId, reason: "left" } as const;
    await this.#options.send(watch.device.id, message);
  }

  leaveUnread(): void {
    for (const [sessionId, { unreadForMs }] of this.#watches) {
      if (unreadForMs > UNREAD_MS) void this.leave(sessionId);
    }
  }

  /** A teammate's computer went away. */
  lose(deviceId: string): void {
    for (const watch of this.#watches.values()) {
      if (watch.device.id === deviceId) watch.end("dropped");
    }
  }

  /** The owner lets this person in again: whoever still follows the session joins it anew. */
  welcome({ id }: TeamDevice, { sessions }: AttentionPresence): void {
    for (const { sessionId } of sessions) {
      const watch = this.#watches.get(sessionId);
      if (watch?.wasSentAway && watch.device.id === id) this.#watches.delete(sessionId);
    }
  }

  /** Whatever does not come from the computer that runs the session is passed over. */
  take(device: TeamDevice, message: RelayMessage): void {
    if (message.type === "session.joined") {
      this.#takeAnswer(device, message);
      return;
    }
    if (!("sessionId" in message)) return;
    const watch = this.#watches.get(message.sessionId);
    if (watch?.device.id !== device.id) {
      if (message.type === "session.frame") this.#decline(device.id, message.sessionId);
      return;
    }
    watch.hear();
    switch (message.type) {
      case "session.frame":
        watch.takeEvents(message.seq, message.events);
        break;
      case "session.activity":
        watch.takeActivity(message);
        break;
      case "session.leave":
        watch.end(message.reason === "left" ? "dropped" : message.reason);
        break;
      default:
    }
  }

  /** Leaves a session whose computer let us in too late, or that another computer runs. */
  #decline(deviceId: string, sessionId: string): void {
    const isThis = (asked: Asked) => asked.device.id === deviceId && asked.sessionId === sessionId;
    // A new join takes the place of the earlier one there, and would be left with it.
    if ([...this.#asked.values()].some(isThis)) return;
    void this.#options.send(deviceId, { type: "session.leave", sessionId, reason: "left" });
  }

  /** Answers nothing when the computer does not. */
  #ask(device: TeamDevice, sessionId: string): Promise<Outcome | undefined> {
    const requestId = randomUUID();
    const answered = Promise.withResolvers<Outcome | undefined>();
    this.#asked.set(requestId, { sessionId, device, answer: answered.resolve });
    const message = { type: "session.join", requestId, sessionId } as const;
    void this.#options.send(device.id, message).then((isTaken) => {
      if (!isTaken) answered.resolve(undefined);
    });
    const late = sleep(ANSWER_MS, undefined, { ref: false });
    return Promise.race([answered.promise, late]).finally(() => this.#asked.delete(requestId));
  }

  #takeAnswer(device: TeamDevice, { requestId, sessionId, outcome }: MessageOf<"session.joined">) {
    const asked = this.#asked.get(requestId);
    const watch = this.#watches.get(sessionId);
    if (asked?.device.id === device.id && asked.sessionId === sessionId) {
      // Events follow at once: the watch stands before whoever asked goes on.
      if (outcome.granted) this.#begin(device, sessionId, requestId, outcome);
      asked.answer(outcome);
    } else if (watch?.device.id === device.id && watch.requestId === requestId && outcome.granted) {
      watch.takeRight(outcome.steer);
    }
  }

  #begin(
    device: TeamDevice,
    sessionId: string,
    requestId: string,
    { steer: canSteer, title }: Extract<Outcome, { granted: true }>,
  ): void {
    const { me, now } = this.#options;
    const outcome = { canSteer, title: title ?? null };
    const watch = { device, requestId, ...outcome, me: me.principalId, now };
    this.#watches.get(sessionId)?.end("dropped");
    this.#watches.set(sessionId, new SessionWatch(watch));
  }
}
