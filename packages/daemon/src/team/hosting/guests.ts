import { setTimeout as sleep } from "node:timers/promises";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import type { LocalStores, StoreCalls, StoreGuest } from "../../threads/local-stores.ts";
import type { TeamDevice } from "../relay/team-relay.ts";
import type { TeamOfPerson } from "../team-people.ts";
import type { WatcherRight } from "../watchers.ts";
import type { OwnSessions, SessionPlace, ToldSession } from "./own-sessions.ts";
import { followActivity } from "./session-activity.ts";
import { framesOf } from "./session-frames.ts";
import { type SessionNews, SessionReader } from "./session-reader.ts";
import { readRights } from "./session-rights.ts";
import type { SharedRepositories } from "./shared-repositories.ts";

/** How soon a guest has what is new. */
const ROUND_MS = 300;

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;
type Outcome = MessageOf<"session.joined">["outcome"];
type Farewell = MessageOf<"session.leave">["reason"];

export interface GuestsOptions extends TeamOfPerson {
  me: StoreGuest;
  own: OwnSessions;
  shared: SharedRepositories;
  stores: LocalStores;
  send(device: string, message: RelayMessage): Promise<boolean>;
  /** A teammate was sent away. What their computer may know is to be told anew. */
  onDismiss(deviceId: string): void;
}

/** A teammate's computer that follows one of this person's sessions. */
interface Guest {
  device: TeamDevice;
  sessionId: string;
  requestId: string;
  harness: string | null;
  title: string | null;
  place: SessionPlace;
  /** Reads and writes with the teammate's rights. */
  store: StoreCalls;
  log: SessionReader;
  canSteer: boolean;
  /** The messages that were taken: whoever had no answer says the same one again. */
  taken: Set<string>;
  stopping: AbortController;
}

type Admitted = Omit<Guest, "device" | "sessionId" | "requestId" | "taken" | "stopping"> & {
  news: SessionNews;
};
type Refusal = Extract<Outcome, { granted: false }>["reason"];

/** Teammates who follow and steer this person's live sessions. Who may is decided here. */
export class Guests {
  readonly #options: GuestsOptions;
  readonly #guests = new Set<Guest>();

  constructor(options: GuestsOptions) {
    this.#options = options;
  }

  in(sessionId: string): { principalId: string; name: string | null; steer: boolean }[] {
    const here = [...this.#guests].filter((guest) => guest.sessionId === sessionId);
    const byPerson = Map.groupBy(here, ({ device }) => device.principalId);
    return [...byPerson].map(([principalId, joins]) => ({
      principalId,
      name: joins[0]?.device.name ?? null,
      steer: joins.some(({ canSteer }) => canSteer),
    }));
  }

  /** Settles when the teammate has left again. */
  async join(device: TeamDevice, { requestId, sessionId }: MessageOf<"session.join">) {
    const admitted = await this.#admit(device, sessionId);
    // An earlier join of the same computer is over, whatever came of this one.
    this.leave(device.id, sessionId);
    if (typeof admitted === "string") {
      const outcome = { granted: false, reason: admitted } as const;
      const answer = { type: "session.joined", requestId, sessionId, outcome } as const;
      await this.#options.send(device.id, answer);
      return;
    }
    const { news, ...rest } = admitted;
    const own = { taken: new Set<string>(), stopping: new AbortController() };
    const guest = { ...rest, ...own, device, sessionId, requestId };
    this.#guests.add(guest);
    try {
      if (await this.#tellRight(guest, guest.canSteer)) await this.#serve(guest, news);
    } finally {
      this.#drop(guest);
    }
  }

  /** Posts the words as the teammate's own. */
  async steer(device: TeamDevice, message: MessageOf<"session.steer">): Promise<void> {
    const { sessionId, messageId, text } = message;
    const guest = this.#guestAt(device.id, sessionId);
    if (!guest || guest.taken.has(messageId)) return;
    guest.taken.add(messageId);
    const { principalId, name } = device;
    const isAllowed = (await this.#rightOf(principalId, guest)) === "steer";
    const store = this.#options.stores(guest.place.orgId, { principalId, name, steers: sessionId });
    const isPosted =
      isAllowed &&
      (await store.mutate("terminal.postMessage", { sessionId, text }).then(
        () => true,
        () => false,
      ));
    if (isPosted) return;
    guest.taken.delete(messageId);
    await this.#tellRight(guest, false);
  }

  leave(deviceId: string, sessionId: string): void {
    const guest = this.#guestAt(deviceId, sessionId);
    if (guest) this.#drop(guest);
  }

  /** The computer is not there any more. */
  forget(deviceId: string): void {
    for (const guest of this.#guests) {
      if (guest.device.id === deviceId) this.#drop(guest);
    }
  }

  /** Answers how many of the person's computers were in the session. */
  async remove(sessionId: string, principalId: string): Promise<number> {
    const theirs = [...this.#guests].filter(
      (guest) => guest.sessionId === sessionId && guest.device.principalId === principalId,
    );
    await Promise.all(theirs.map((guest) => this.#dismiss(guest, "removed")));
    return theirs.length;
  }

  stop(): void {
    for (const guest of this.#guests) this.#drop(guest);
  }

  /** What a teammate gets of a session, or why it is nothing. */
  async #admit({ principalId, name }: TeamDevice, sessionId: string): Promise<Admitted | Refusal> {
    const { own, stores } = this.#options;
    const reader = { principalId, name };
    // Nobody follows a restricted session live, also who may read it.
    const isOpen = await own.isOpenToAll(sessionId);
    const place = isOpen ? await own.placeOf(sessionId, reader) : undefined;
    if (!place) return (await own.placeOf(sessionId)) ? "denied" : "not_live";
    const session = (await own.recent()).find((one) => one.sessionId === sessionId);
    if (!session?.open) return "not_live";
    const right = await this.#rightOf(principalId, session);
    if (right === "none") return "denied";
    const store = stores(place.orgId, reader);
    const log = new SessionReader(store, sessionId);
    // Read first: then the conversation is there as soon as the teammate is in.
    const news = await log.read();
    const { harness, title } = session;
    return { place, store, log, harness, title, news, canSteer: canSteer(right, news) };
  }

  async #serve(guest: Guest, first: SessionNews): Promise<void> {
    void this.#tellActivity(guest).catch(() => undefined);
    const { sessionId, place, stopping } = guest;
    let news: SessionNews | undefined = first;
    let seq = 0;
    while (news && !stopping.signal.aborted) {
      for (const events of framesOf(news.events.map((event) => this.#told(event, place)))) {
        await this.#say(guest, { type: "session.frame", sessionId, seq, events });
        seq += 1;
      }
      if (news.ended) return this.#dismiss(guest, "ended");
      await sleep(ROUND_MS, undefined, { signal: stopping.signal }).catch(() => undefined);
      news = await this.#readOn(guest);
    }
    return this.#dismiss(guest, "revoked");
  }

  /** Nothing when the teammate may not follow the session any more. */
  async #readOn(guest: Guest): Promise<SessionNews | undefined> {
    const right = await this.#rightOf(guest.device.principalId, guest);
    const news = right === "none" ? undefined : await guest.log.read().catch(() => undefined);
    if (news && canSteer(right, news) !== guest.canSteer) {
      await this.#tellRight(guest, canSteer(right, news));
    }
    return news;
  }

  async #tellActivity(guest: Guest): Promise<void> {
    const { sessionId, store, stopping } = guest;
    const { ticket } = await store.mutate("realtime.ticket", { channel: `session:${sessionId}` });
    await followActivity({
      env: this.#options.env,
      ticket,
      signal: stopping.signal,
      onFrame: (frame) => void this.#say(guest, { type: "session.activity", sessionId, ...frame }),
    });
  }

  /** A guest's computer that does not take a message has gone: it joins anew when it is back. */
  async #say(guest: Guest, message: RelayMessage): Promise<boolean> {
    if (guest.stopping.signal.aborted) return false;
    const isTaken = await this.#options.send(guest.device.id, message);
    if (!isTaken) this.#drop(guest);
    return isTaken;
  }

  #tellRight(guest: Guest, steer: boolean): Promise<boolean> {
    guest.canSteer = steer;
    const { requestId, sessionId, title } = guest;
    const outcome = { granted: true, steer, ...(title && { title: title.slice(0, 200) }) } as const;
    return this.#say(guest, { type: "session.joined", requestId, sessionId, outcome });
  }

  async #dismiss(guest: Guest, reason: Farewell): Promise<void> {
    const { sessionId } = guest;
    await this.#say(guest, { type: "session.leave", sessionId, reason });
    this.#drop(guest);
    this.#options.onDismiss(guest.device.id);
  }

  #drop(guest: Guest): void {
    guest.stopping.abort();
    this.#guests.delete(guest);
  }

  #guestAt(deviceId: string, sessionId: string): Guest | undefined {
    return [...this.#guests].find(
      (guest) => guest.device.id === deviceId && guest.sessionId === sessionId,
    );
  }

  async #rightOf(
    principalId: string,
    { sessionId, harness }: Pick<ToldSession, "sessionId" | "harness">,
  ): Promise<WatcherRight> {
    const standing = await this.#options.shared.standingOf(sessionId, harness);
    return readRights(this.#options)(principalId, { sessionId, standing });
  }

  /** In Personal the person has another id than in the team. */
  #told(event: EventEnvelope, { owner }: SessionPlace): EventEnvelope {
    const { actor } = event;
    if (actor.id !== owner) return event;
    return { ...event, actor: { ...actor, id: this.#options.me.principalId } };
  }
}

/**
 * An agent that takes no messages cannot be steered by anybody. One that has just stopped says nothing
 * about what the teammate may do: the session's end follows, or another run.
 */
function canSteer(right: WatcherRight, { reach }: SessionNews): boolean {
  return right === "steer" && (!reach.live || reach.deliversAt !== undefined);
}
