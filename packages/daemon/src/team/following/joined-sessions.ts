import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { HeardWatch, TeamActions } from "@quillmere/api-client/daemon-actions.ts";
import {
  type ActivityView,
  applyActivityFrame,
  EMPTY_ACTIVITY,
} from "@quillmere/schema/activity.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { MessagePostedPayload } from "@quillmere/schema/events/messages.ts";
import { payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { ActionError } from "../../actions/action.ts";
import type { StoreGuest } from "../../threads/local-stores.ts";
import type { TeamDevice } from "../relay/team-relay.ts";

const ANSWER_MS = 10_000;
/** Nobody looks at it any more: the app was killed before it could leave. */
const UNREAD_MS = 5 * 60_000;
const LONGEST_STEER = 16_000;

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;
type Outcome = MessageOf<"session.joined">["outcome"];

/** How a watch came to its end: "dropped" when its computer fell silent. */
type End = "ended" | "dropped" | "removed" | "revoked";

interface Steer {
  text: string;
  posted: PromiseWithResolvers<{ messageId: string }>;
}

/** One teammate's session as its computer tells it. */
interface Watch {
  device: TeamDevice;
  requestId: string;
  canSteer: boolean;
  title: string | null;
  /** Events that were read, and so are not kept any more. */
  read: number;
  events: EventEnvelope[];
  nextSeq: number;
  activity: ActivityView;
  end: End | undefined;
  readAt: number;
  /** What this person said, until it comes back as a message of the session. */
  steers: Steer[];
}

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
  readonly #watches = new Map<string, Watch>();
  /** By request: joins that wait for an answer. */
  readonly #asked = new Map<string, Asked>();

  constructor(options: JoinedSessionsOptions) {
    this.#options = options;
  }

  async join({
    to,
    sessionId,
  }: TeamActions["join"]["body"]): Promise<TeamActions["join"]["result"]> {
    const name = this.#options.nameOf(to) ?? "your teammate";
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
      throw new ActionError("denied", `${sentence(name)} did not let you join this session.`);
    }
    if (outcomes.some((outcome) => outcome)) {
      throw new ActionError("not_live", "That session is not live on its owner's computer.");
    }
    throw new ActionError("timeout", `${sentence(name)}'s computer did not answer in time.`);
  }

  /** A session that was lost is still held: whoever follows it joins it again. */
  holds(sessionId: string): boolean {
    return this.#watches.has(sessionId);
  }

  /** What came after the events that the caller has. */
  heard(sessionId: string, after: number): HeardWatch {
    const watch = this.#watches.get(sessionId);
    if (!watch) throw new ActionError("not_found", "This session is not joined.", 404);
    const name = sentence(watch.device.name ?? "your teammate");
    if (watch.end === "removed") {
      throw new ActionError("removed", `${name} took you out of this session.`);
    }
    if (watch.end === "revoked") {
      throw new ActionError("revoked", `${name} does not let you follow this session any more.`);
    }
    watch.readAt = this.#options.now();
    const total = watch.read + watch.events.length;
    const known = Math.max(0, after - watch.read);
    if (after <= total) {
      watch.events.splice(0, known);
      watch.read += known;
    }
    const { canSteer, title, activity, end } = watch;
    const events = after <= total ? [...watch.events] : [];
    return { total, events, canSteer, title, activity, ...(end && { ended: end }) };
  }

  /** Settles when the words stand in the session. */
  async steer(sessionId: string, given: string): Promise<{ messageId: string }> {
    const text = given.trim();
    if (text === "") throw new ActionError("bad_request", "Type a message first.");
    if (text.length > LONGEST_STEER) {
      throw new ActionError("too_long", "That message is too long to send.");
    }
    const watch = this.#watches.get(sessionId);
    if (!watch || watch.end) throw silent();
    const steer: Steer = { text, posted: Promise.withResolvers() };
    // Whoever it fails for may not wait for it yet.
    steer.posted.promise.catch(() => undefined);
    watch.steers.push(steer);
    const messageId = randomUUID();
    const message = { type: "session.steer", sessionId, messageId, text } as const;
    const isTaken = await this.#options.send(watch.device.id, message);
    if (!isTaken) steer.posted.reject(silent());
    const name = sentence(watch.device.name ?? "your teammate");
    const late = sleep(ANSWER_MS, undefined, { ref: false }).then(() => {
      throw new ActionError("timeout", `${name}'s computer did not answer in time.`);
    });
    return Promise.race([steer.posted.promise, late]).finally(() => {
      watch.steers = watch.steers.filter((other) => other !== steer);
    });
  }

  async leave(sessionId: string): Promise<void> {
    const watch = this.#watches.get(sessionId);
    this.#watches.delete(sessionId);
    if (!watch || watch.end) return;
    const message = { type: "session.leave", sessionId, reason: "left" } as const;
    await this.#options.send(watch.device.id, message);
  }

  leaveUnread(): void {
    for (const [sessionId, { readAt }] of this.#watches) {
      if (this.#options.now() - readAt > UNREAD_MS) void this.leave(sessionId);
    }
  }

  /** A teammate's computer went away. */
  lose(deviceId: string): void {
    for (const watch of this.#watches.values()) {
      if (watch.device.id === deviceId) end(watch, "dropped");
    }
  }

  /** The owner lets this person in again: whoever still follows the session joins it anew. */
  welcome({ id }: TeamDevice, { sessions }: AttentionPresence): void {
    for (const { sessionId } of sessions) {
      const watch = this.#watches.get(sessionId);
      const wasSentAway = watch?.end === "removed" || watch?.end === "revoked";
      if (wasSentAway && watch.device.id === id) this.#watches.delete(sessionId);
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
    switch (message.type) {
      case "session.frame":
        this.#takeEvents(watch, message);
        break;
      case "session.activity":
        watch.activity = applyActivityFrame(watch.activity, message);
        break;
      case "session.leave":
        end(watch, message.reason === "left" ? "dropped" : message.reason);
        break;
      default:
    }
  }

  /** Its answer came too late, or another computer runs the session. */
  #decline(deviceId: string, sessionId: string): void {
    void this.#options.send(deviceId, { type: "session.leave", sessionId, reason: "left" });
  }

  /** Answers nothing when the computer does not. */
  async #ask(device: TeamDevice, sessionId: string): Promise<Outcome | undefined> {
    const requestId = randomUUID();
    const answered = Promise.withResolvers<Outcome | undefined>();
    this.#asked.set(requestId, { sessionId, device, answer: answered.resolve });
    const message = { type: "session.join", requestId, sessionId } as const;
    const isTaken = await this.#options.send(device.id, message);
    if (!isTaken) answered.resolve(undefined);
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
      // The owner changed what this person may do.
      watch.canSteer = outcome.steer;
      if (!outcome.steer) failSteers(watch, notTaken(device));
    }
  }

  #begin(
    device: TeamDevice,
    sessionId: string,
    requestId: string,
    { steer, title }: Extract<Outcome, { granted: true }>,
  ): void {
    const before = this.#watches.get(sessionId);
    if (before) end(before, "dropped");
    this.#watches.set(sessionId, {
      device,
      requestId,
      canSteer: steer,
      title: title ?? null,
      read: 0,
      events: [],
      nextSeq: 0,
      activity: EMPTY_ACTIVITY,
      end: undefined,
      readAt: this.#options.now(),
      steers: [],
    });
  }

  /** A gap cannot be filled: the watch is over, and a new one brings the last events again. */
  #takeEvents(watch: Watch, { seq, events }: MessageOf<"session.frame">): void {
    if (seq !== watch.nextSeq) end(watch, "dropped");
    if (watch.end) return;
    watch.nextSeq += 1;
    // A newer Quillmere may tell of what this one has no record for.
    const known = events.filter(
      ({ type, payload }) => payloadSchemaOf(type)?.safeParse(payload).success,
    );
    watch.events.push(...known);
    for (const event of known) {
      if (event.actor.id !== this.#options.me.principalId) continue;
      const said = MessagePostedPayload.safeParse(event.payload).data;
      const steer = watch.steers.find(({ text }) => text === said?.text.trim());
      if (said) steer?.posted.resolve({ messageId: said.messageId });
    }
  }
}

function end(watch: Watch, how: End): void {
  watch.end ??= how;
  failSteers(watch, silent());
}

function failSteers({ steers }: Watch, error: ActionError): void {
  for (const { posted } of steers) posted.reject(error);
}

function silent(): ActionError {
  return new ActionError("not_found", "The owner's computer is not answering.", 404);
}

function notTaken({ name }: TeamDevice): ActionError {
  const whose = sentence(name ?? "your teammate");
  return new ActionError("refused", `${whose}'s agent takes no messages from you now.`);
}

/** As the beginning of a sentence. */
function sentence(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}
