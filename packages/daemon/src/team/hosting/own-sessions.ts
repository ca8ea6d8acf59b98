import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { soleLocalTeam } from "@quillmere/api-client/local-routes.ts";
import { teamsHere } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { harnessOf } from "@quillmere/schema/agent-stamp.ts";
import type { AttentionPresence, AttentionRow } from "@quillmere/schema/attention.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { finishedEnding } from "@quillmere/schema/session-ending.ts";
import type { LocalStores, StoreCalls, StoreGuest } from "../../threads/local-stores.ts";

/** One session as teammates are told of it. */
export type ToldSession = AttentionPresence["sessions"][number];

/** Sees what every member of a workspace may see, and no more. */
const ANYBODY: StoreGuest = { principalId: "00000000-0000-4000-8000-000000000000", name: null };
const RECENT = 50;
/** A session that has ended is told of for so long. */
const ENDED_FOR_MS = 60 * 60 * 1000;

/** A store with sessions of this team. */
export interface SessionPlace {
  /** Null is Personal. */
  orgId: string | null;
  workspaceId: string;
  /** This computer's person in that store. */
  owner: string;
}

export interface OwnSessionsOptions {
  env: Environment;
  orgId: string;
  /** The person in the team. */
  me: StoreGuest;
  stores: LocalStores;
  now(): number;
}

/** This person's sessions on this computer, as far as a team's members may read them. */
export class OwnSessions {
  readonly #options: OwnSessionsOptions;
  /** By session: the files that it edits, and how many these were. */
  readonly #editing = new Map<string, { count: number; files: string[] }>();

  constructor(options: OwnSessionsOptions) {
    this.#options = options;
  }

  /** The sessions that run now or ended a moment ago. */
  async recent(): Promise<ToldSession[]> {
    const found = await Promise.all(this.places().map((place) => this.#recentIn(place)));
    return found.flat();
  }

  /** Whether every member of a workspace may read it. */
  async isOpenToAll(sessionId: string): Promise<boolean> {
    return (await this.placeOf(sessionId, ANYBODY)) !== undefined;
  }

  /**
   * Where a teammate may read a session; nothing when they may not, or it is not here. Without a
   * reader this computer's person asks.
   */
  async placeOf(sessionId: string, reader?: StoreGuest): Promise<SessionPlace | undefined> {
    for (const place of this.places()) {
      const store = this.#options.stores(place.orgId, reader);
      const isOpen = await store.query("terminal.state", { sessionId }).then(
        () => true,
        () => false,
      );
      if (isOpen) return place;
    }
    return undefined;
  }

  /** The team's own store, and Personal while all of it is shared with this team. */
  places(): SessionPlace[] {
    const { env, orgId } = this.#options;
    const team = teamsHere(env).find((one) => one.orgId === orgId);
    const places: SessionPlace[] = team ? [{ ...team, owner: team.principalId }] : [];
    const personal = readDeviceConfig(env)?.identity;
    if (!personal || soleLocalTeam(env)?.orgId !== orgId) return places;
    const { workspaceId, principalId: owner } = personal;
    return [...places, { orgId: null, workspaceId, owner }];
  }

  async #recentIn({ orgId, owner }: SessionPlace): Promise<ToldSession[]> {
    const store = this.#options.stores(orgId, ANYBODY);
    const wanted = { scope: "team", expandRunning: true, windowHours: 1 } as const;
    const { sections } = await store.query("attention.queue", wanted);
    const rows = sections
      .flatMap(({ groups }) => groups.flatMap((group) => group.rows))
      .filter(({ person, origin }) => origin === "store" && person.id === owner);
    const { sessions } = await store.query("sessions.list", { limit: RECENT });
    const told = new Set(rows.map(({ sessionId }) => sessionId));
    const others = sessions.filter(
      (session) =>
        !told.has(session.sessionId) && starterOf(session) === owner && this.#hasJustEnded(session),
    );
    const running = rows.map(async (row) =>
      this.#toldSession(row, await this.#filesOf(row, store)),
    );
    return [...(await Promise.all(running)), ...others.map((one) => this.#endedSession(one))];
  }

  /** A row names a few of the files only. All of them are asked for when there are more of them. */
  async #filesOf({ sessionId, files }: AttentionRow, store: StoreCalls): Promise<string[]> {
    if (files.count <= files.sample.length) return files.sample;
    const known = this.#editing.get(sessionId);
    if (known?.count === files.count) return known.files;
    const changes = await store.query("sessions.changes", { sessionId });
    const paths = changes.files.slice(0, 200).map(({ path }) => path.slice(0, 1000));
    this.#editing.set(sessionId, { count: files.count, files: paths });
    return paths;
  }

  #hasJustEnded({ live, attributes }: SessionRow): boolean {
    const { endedAt, endedReason } = attributes;
    const ending = finishedEnding({ live, endedAt, endedReason });
    return ending !== null && this.#options.now() - Date.parse(ending.at) < ENDED_FOR_MS;
  }

  #toldSession(row: AttentionRow, editing: string[]): ToldSession {
    const { origin: _origin, collision: _collision, ...told } = row;
    const open = row.status === "running" || row.status === "needs_input";
    return { ...told, person: this.#person(), editing, open };
  }

  /** One that changed nothing: the queue has no place for it. */
  #endedSession(session: SessionRow): ToldSession {
    const { sessionId, displayTitle, attributes, startedAt, lastEventAt, repo } = session;
    return {
      sessionId,
      bucket: "ready_for_review",
      reason: null,
      status: "finished",
      title: displayTitle?.slice(0, 500) ?? null,
      harness: harnessOf(attributes.agent)?.slice(0, 40) ?? null,
      lastLine: session.lastAgentMessage?.slice(0, 500) ?? null,
      files: { count: 0, sample: [] },
      startedAt,
      lastEventAt,
      elapsedMs: Math.max(0, Date.parse(lastEventAt ?? startedAt) - Date.parse(startedAt)),
      costUsd: null,
      goal: { kind: "none", ref: null, title: null },
      repo: repo?.slice(0, 300) ?? null,
      person: this.#person(),
      runsOn: session.runsOn,
      permission: null,
      why: null,
      editing: [],
      open: false,
    };
  }

  #person(): ToldSession["person"] {
    const { principalId, name } = this.#options.me;
    return { id: principalId, name, mine: false };
  }
}

function starterOf({ participants }: SessionRow): string | undefined {
  return participants.find(({ role }) => role === "starter")?.principalId;
}
