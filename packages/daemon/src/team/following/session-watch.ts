import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { HeardWatch } from "@quillmere/api-client/daemon-actions.ts";
import {
  type ActivityFrame,
  type ActivityView,
  applyActivityFrame,
  EMPTY_ACTIVITY,
} from "@quillmere/schema/activity.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { MessagePostedPayload } from "@quillmere/schema/events/messages.ts";
import { payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import { ActionError } from "../../actions/action.ts";
import type { TeamDevice } from "../relay/team-relay.ts";
import { answersTooLate, atStart, nameIn } from "../words.ts";

/** How a watch came to its end: "dropped" when its computer fell silent. */
export type WatchEnd = "ended" | "dropped" | "removed" | "revoked";

/** The app waits for 20 seconds. Whoever is told too early says it twice. */
const POSTING_MS = 15_000;

/** What this person said, until it comes back as a message of the session. */
interface Steer {
  id: string;
  text: string;
  posted: PromiseWithResolvers<{ messageId: string }>;
}

export interface SessionWatchOptions {
  /** The computer that runs the session. */
  device: TeamDevice;
  requestId: string;
  canSteer: boolean;
  title: string | null;
  /** This person's principal. */
  me: string;
  now(): number;
}

/** One teammate's session, as its computer tells it. */
export class SessionWatch {
  readonly device: TeamDevice;
  readonly requestId: string;
  readonly #title: string | null;
  readonly #me: string;
  readonly #now: () => number;
  /** Events that were read, and so are not kept any more. */
  #read = 0;
  readonly #events: EventEnvelope[] = [];
  #nextSeq = 0;
  #canSteer: boolean;
  #activity: ActivityView = EMPTY_ACTIVITY;
  #end: WatchEnd | undefined;
  #readAt: number;
  #steers: Steer[] = [];
  /** By text: the ids of what was said since the computer was heard last. */
  readonly #unheard = new Map<string, string>();

  constructor({ device, requestId, canSteer, title, me, now }: SessionWatchOptions) {
    this.device = device;
    this.requestId = requestId;
    this.#canSteer = canSteer;
    this.#title = title;
    this.#me = me;
    this.#now = now;
    this.#readAt = now();
  }

  get hasEnded(): boolean {
    return this.#end !== undefined;
  }

  /** The owner does not want this person there any more. */
  get wasSentAway(): boolean {
    return this.#end === "removed" || this.#end === "revoked";
  }

  get unreadForMs(): number {
    return this.#now() - this.#readAt;
  }

  /** What came after the events that the reader has. */
  read(after: number): HeardWatch {
    const name = atStart(nameIn(this.device));
    if (this.#end === "removed") {
      throw new ActionError("removed", `${name} took you out of this session.`);
    }
    if (this.#end === "revoked") {
      throw new ActionError("revoked", `${name} does not let you follow this session any more.`);
    }
    this.#readAt = this.#now();
    const total = this.#read + this.#events.length;
    const isBehind = after <= total;
    if (isBehind) this.#read += this.#events.splice(0, Math.max(0, after - this.#read)).length;
    return {
      total,
      events: isBehind ? [...this.#events] : [],
      canSteer: this.#canSteer,
      title: this.#title,
      activity: this.#activity,
      ...(this.#end && { ended: this.#end }),
    };
  }

  /** The computer is awake: what was said before has reached it. */
  hear(): void {
    this.#unheard.clear();
  }

  /** A gap cannot be filled: the watch is over, and a new one brings the last events again. */
  takeEvents(seq: number, events: readonly EventEnvelope[]): void {
    if (seq !== this.#nextSeq) this.end("dropped");
    if (this.hasEnded) return;
    this.#nextSeq += 1;
    // A newer Quillmere may tell of what this one has no record for.
    const known = events.filter(
      ({ type, payload }) => payloadSchemaOf(type)?.safeParse(payload).success,
    );
    this.#events.push(...known);
    for (const { actor, payload } of known) {
      const said = actor.id === this.#me && MessagePostedPayload.safeParse(payload).data;
      if (said) this.#settle(said);
    }
  }

  takeActivity(frame: ActivityFrame): void {
    this.#activity = applyActivityFrame(this.#activity, frame);
  }

  /** The owner changed what this person may do. */
  takeRight(canSteer: boolean): void {
    this.#canSteer = canSteer;
    if (canSteer) return;
    const whose = atStart(nameIn(this.device));
    this.#refuse(new ActionError("refused", `${whose}'s agent takes no messages from you now.`));
  }

  end(how: WatchEnd): void {
    this.#end ??= how;
    this.#refuse(ownerIsSilent());
  }

  /** The same words, said again to a computer that was silent meanwhile, are the same message. */
  idOf(text: string): string {
    const id = this.#unheard.get(text) ?? randomUUID();
    this.#unheard.set(text, id);
    return id;
  }

  /** Settles when the words stand in the session. */
  async posted(id: string, text: string): Promise<{ messageId: string }> {
    const steer: Steer = { id, text, posted: Promise.withResolvers() };
    this.#steers.push(steer);
    const late = sleep(POSTING_MS, undefined, { ref: false }).then(() => {
      const { code, message } = answersTooLate(nameIn(this.device));
      const hint = "It may still get your message: look here before you send it again.";
      throw new ActionError(code, `${message} ${hint}`);
    });
    return Promise.race([steer.posted.promise, late]).finally(() => {
      this.#steers = this.#steers.filter((other) => other !== steer);
    });
  }

  #settle({ text, messageId }: MessagePostedPayload): void {
    const said = this.#steers.find((one) => one.text === text.trim());
    for (const { id, posted } of this.#steers) if (id === said?.id) posted.resolve({ messageId });
  }

  #refuse(error: ActionError): void {
    for (const { posted } of this.#steers) posted.reject(error);
  }
}

export function ownerIsSilent(): ActionError {
  return new ActionError("not_found", "The owner's computer is not answering.", 404);
}
