import { randomUUID } from "node:crypto";
import { localTeamCall } from "@quillmere/api-client/daemon-actions.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { TeammateJoin, TeammateTail } from "@quillmere/schema/bridge/teammates.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { ORG_ID, UUID } from "@quillmere/schema/ids.ts";
import { joinRefusal } from "./join-refusal.ts";
import { TeammateWatch } from "./teammate-watch.ts";
import { watchReach, watchState } from "./watch-state.ts";
import { watchTail } from "./watch-tail.ts";

const NAME_MAX = 120;
const OWNER_MAX = 200;
const STEER_MAX = 20_000;
const CURSOR = /^\d{1,9}$/;

/** One session, joined for all pages that show it. */
interface JoinEntry {
  watch: TeammateWatch;
  sessionId: string;
  /** The owner's name, for sentences. */
  name: string;
  /** Settles when the session is joined, with what its page is told besides. */
  joined: Promise<Pick<TeammateJoin, "people" | "me">>;
  /** Every event since the join: each page reads from its own cursor. */
  events: EventEnvelope[];
  /** The pages that hold it. */
  handles: Set<string>;
  reading?: Promise<void>;
}

interface TeammateJoinOptions {
  env: Environment;
  now?: () => number;
}

/** Joins teammates' live sessions through this computer's daemon, once for all pages. */
export class TeammateJoinService {
  readonly #options: TeammateJoinOptions;
  /** By session id. */
  readonly #entries = new Map<string, JoinEntry>();

  constructor(options: TeammateJoinOptions) {
    this.#options = options;
  }

  /** `to` is the principal id of the person whose session it is. Fails with the sentence to show. */
  async open(
    sessionId: unknown,
    to: unknown,
    name: unknown,
    workspace: unknown,
  ): Promise<TeammateJoin> {
    if (typeof sessionId !== "string" || !UUID.test(sessionId))
      throw new Error("Name the session.");
    if (typeof to !== "string" || to === "" || to.length > OWNER_MAX) {
      throw new Error("Name whose session it is.");
    }
    const known = this.#entries.get(sessionId);
    if (known?.watch.hasFailed) {
      await known.watch.join().catch((error: unknown) => {
        throw joinRefusal(known, error);
      });
    }
    const entry = this.#entries.get(sessionId) ?? this.#join(sessionId, to, name, workspace);
    const handle = randomUUID();
    entry.handles.add(handle);
    const { people, me } = await entry.joined;
    this.#entryOf(handle);
    const { title, canSteer } = entry.watch;
    return { handle, sessionId, name: entry.name, title, canSteer, me, people };
  }

  /** What happened since the cursor. `heard` is the session's status in the list of live ones. */
  async tail(handle: unknown, cursor: unknown, heard: unknown): Promise<TeammateTail> {
    const entry = this.#entryOf(handle);
    const { events, watch, name } = entry;
    entry.reading ??= read(entry).finally(() => {
      entry.reading = undefined;
    });
    await entry.reading;
    const state = watchState(watch, name, heard);
    const from = typeof cursor === "string" && CURSOR.test(cursor) ? Number(cursor) : 0;
    return {
      ...watchTail(events.slice(from)),
      ended: watch.ended,
      cursor: String(events.length),
      reach: watchReach(watch, state),
      state,
      ...(watch.shutOut && { shutOut: watch.shutOut }),
    };
  }

  async steer(handle: unknown, text: unknown): Promise<unknown> {
    const { watch } = this.#entryOf(handle);
    if (typeof text !== "string" || text.trim() === "") throw new Error("Type a message first.");
    if (text.length > STEER_MAX) throw new Error("That message is too long to send.");
    return watch.steer(text);
  }

  /** A page lets go. When no other holds the session, the daemon leaves it. Never fails. */
  async leave(handle: unknown): Promise<void> {
    const entry = this.#holding(handle);
    if (!entry || typeof handle !== "string") return;
    entry.handles.delete(handle);
    if (entry.handles.size > 0) return;
    this.#entries.delete(entry.sessionId);
    await entry.watch.leave();
  }

  /** For the end of the app. Never fails. */
  async leaveAll(): Promise<void> {
    const entries = [...this.#entries.values()];
    this.#entries.clear();
    await Promise.all(entries.map(({ watch }) => watch.leave()));
  }

  #join(sessionId: string, to: string, named: unknown, team: unknown): JoinEntry {
    const trimmed = typeof named === "string" ? named.trim().slice(0, NAME_MAX) : "";
    const name = trimmed || "your teammate";
    const workspace = typeof team === "string" && ORG_ID.test(team) ? team : null;
    const watch = new TeammateWatch({ ...this.#options, workspace, to, sessionId, name });
    const entry: JoinEntry = {
      watch,
      sessionId,
      name,
      joined: this.#begin(watch, workspace).catch((error: unknown) => {
        if (this.#entries.get(sessionId) === entry) this.#entries.delete(sessionId);
        throw joinRefusal({ name, sessionId }, error);
      }),
      events: [],
      handles: new Set(),
    };
    this.#entries.set(sessionId, entry);
    return entry;
  }

  async #begin(
    watch: TeammateWatch,
    workspace: string | null,
  ): Promise<Pick<TeammateJoin, "people" | "me">> {
    await watch.join();
    const options = { env: this.#options.env, workspace, timeoutMs: 20_000 };
    const [map, live] = await Promise.all([
      localTeamCall("map", {}, options).catch(() => undefined),
      localTeamCall("live", {}, options).catch(() => undefined),
    ]);
    const people = map?.people.flatMap(({ principalId, name }) =>
      name ? [[principalId, name] as const] : [],
    );
    return { people: Object.fromEntries(people ?? []), me: live?.me ?? null };
  }

  #entryOf(handle: unknown): JoinEntry {
    const entry = this.#holding(handle);
    if (entry) return entry;
    throw new Error("This session is no longer joined here. Open it again.");
  }

  #holding(handle: unknown): JoinEntry | undefined {
    return [...this.#entries.values()].find(
      ({ handles }) => typeof handle === "string" && handles.has(handle),
    );
  }
}

/** One read serves every page that asks meanwhile. */
async function read({ watch, events }: JoinEntry): Promise<void> {
  for (const event of await watch.read()) events.push(event);
}
