import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { isEventType } from "@quillmere/schema/events/types.ts";
import type { TailAnswer } from "@quillmere/schema/procedures/terminal.ts";
import { TAIL_EVENTS } from "@quillmere/schema/tail.ts";
import type { StoreCalls } from "../../threads/local-stores.ts";

const PAGE = 200;
/** The events that name the folder in which an agent works. */
const BEGINNING = ["quillmere.session.created", "quillmere.session.run_started"];

export interface SessionNews extends Pick<TailAnswer, "ended" | "reach"> {
  events: EventEnvelope[];
}

/** Reads on in a session's log: first how it began and its newest page, then what is new. */
export class SessionReader {
  readonly #store: StoreCalls;
  readonly #sessionId: string;
  /** A place in the log, as its procedures count. Nothing before the first read. */
  #place: string | undefined;
  /** The events that were read beyond that place: the next read brings them once more. */
  #ahead: ReadonlySet<string> = new Set();
  #hasBegun = false;

  constructor(store: StoreCalls, sessionId: string) {
    this.#store = store;
    this.#sessionId = sessionId;
  }

  /** Fails when the session may not be read any more. */
  async read(): Promise<SessionNews> {
    const sessionId = this.#sessionId;
    this.#place ??= await this.#newestPage();
    const since = this.#place;
    const { cursor, ended, reach } = await this.#store.query("terminal.tail", { sessionId, since });
    if (cursor === null || cursor === since) return { events: [], ended, reach };
    const found = await this.#eventsAfter(since);
    const fresh = found.filter(({ id }) => !this.#ahead.has(id));
    const events = this.#hasBegun ? fresh : [...(await this.#beginningBefore(fresh)), ...fresh];
    this.#hasBegun = true;
    this.#place = cursor;
    this.#ahead = new Set(found.map(({ id }) => id));
    return { events, ended, reach };
  }

  async #newestPage(): Promise<string> {
    const { olderCursor } = await this.#store.query("terminal.page", {
      sessionId: this.#sessionId,
    });
    return String(olderCursor === null ? 0 : Number(olderCursor) - 1);
  }

  async #beginningBefore(page: readonly EventEnvelope[]): Promise<EventEnvelope[]> {
    const input = { sessionId: this.#sessionId, limit: PAGE };
    const { events } = await this.#store.query("log.read", input);
    return BEGINNING.flatMap((named) => events.find(({ type }) => type === named) ?? []).filter(
      ({ id }) => page.every((event) => event.id !== id),
    );
  }

  async #eventsAfter(after: string): Promise<EventEnvelope[]> {
    const input = { sessionId: this.#sessionId, after, limit: PAGE };
    const { events, cursor } = await this.#store.query("log.read", input);
    const told = events.filter(({ type }) => isEventType(type) && TAIL_EVENTS.has(type));
    return cursor === null ? told : [...told, ...(await this.#eventsAfter(cursor))];
  }
}
