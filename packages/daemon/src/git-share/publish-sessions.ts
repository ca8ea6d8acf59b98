import { hash } from "node:crypto";
import { basename, join } from "node:path";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { localPaths, readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localPerTeamMode, localRouteFor } from "@quillmere/api-client/local-routes.ts";
import { countFailure, countFeature } from "@quillmere/api-client/usage/counts.ts";
import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { gitText } from "@quillmere/capture/git.ts";
import { Positions } from "@quillmere/capture/positions.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { LocalStores, StoreCalls } from "../threads/local-stores.ts";
import { type RepositoryKey, repositoryKey } from "./repository-key.ts";
import {
  type SharedSession,
  type SharedSessionSummary,
  SharedSessionsIndex,
} from "./shared-sessions.ts";
import {
  fetchShared,
  itemFiles,
  publishTree,
  readSealed,
  type SharedRepository,
  type SharedTree,
  sharedTrees,
} from "./shared-tree.ts";
import { sharingAnswer } from "./sharing-answers.ts";
import { newTeamKey, saveTeamKey, type TeamKey } from "./team-key.ts";

/** A session is shared once nothing has happened in it for this long. */
const QUIET_MS = 60_000;
const ROWS = 200;

export interface PublisherOptions {
  env: Environment;
  stores: LocalStores;
  now(): number;
  log(line: string): void;
  signal: AbortSignal;
}

/** Publishes the person's sessions to the repositories that they share, sealed with the team's key. */
export class SessionPublisher {
  readonly #options: PublisherOptions;
  /** By root: what was there to share at the last look. */
  readonly #shared = new Map<string, string>();

  constructor(options: PublisherOptions) {
    this.#options = options;
  }

  async publish(): Promise<void> {
    const { env, log, signal } = this.#options;
    for (const root of readEnabledRoots(env)) {
      if (signal.aborted) return;
      try {
        if (sharingAnswer(root, env)) await this.#publishRepository(root);
      } catch (error) {
        countFailure("gitPublish", { env });
        log(`Sharing in ${root}: ${Object(error).message}`);
      }
    }
  }

  async #publishRepository(root: string): Promise<void> {
    const { env, stores } = this.#options;
    const owner = readDeviceConfig(env)?.identity.principalId;
    const { orgId } = localRouteFor(env, root, () => root);
    const isPersonal = orgId === null && localPerTeamMode(env);
    const hasRemote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
    if (!owner || isPersonal || !hasRemote) return;
    const store = stores(orgId);
    const rows = await this.#shareableRows(root, store);
    const version = rows.map((row) => `${row.sessionId} ${versionOf(row)}`).join("\n");
    if (this.#shared.get(root) === version) return;
    const repository = { root, env };
    await fetchShared(repository);
    const previous = (await sharedTrees(repository, "sessions")).find(
      (tree) => tree.owner === owner,
    );
    const hasKey =
      (!previous && rows.length === 0) ||
      (await this.#share(repository, rows, store, owner, previous));
    if (hasKey) this.#shared.set(root, version);
  }

  /** The person's own sessions of this repository, as far as everybody in the workspace may read them. */
  async #shareableRows(root: string, store: StoreCalls): Promise<SessionRow[]> {
    const { env, now } = this.#options;
    const positions = new Positions(join(localPaths(env).dir, "capture"), now);
    const own = new Set(positions.sessionsOf(root).map(({ session }) => session));
    positions.close();
    const rows: SessionRow[] = [];
    for (let cursor: string | null | undefined; cursor !== null; ) {
      const page = await store.query("sessions.list", { limit: ROWS, cursor });
      rows.push(...page.sessions);
      cursor = page.nextCursor;
    }
    return rows.filter(({ sessionId, visibility, sharedThroughGit, lastEventAt, startedAt }) => {
      const isQuiet = now() - Date.parse(lastEventAt ?? startedAt) >= QUIET_MS;
      return own.has(sessionId) && visibility === "workspace" && !sharedThroughGit && isQuiet;
    });
  }

  /** Answers false while the repository's key is not on this computer. */
  async #share(
    repository: SharedRepository,
    rows: SessionRow[],
    store: StoreCalls,
    owner: string,
    previous: SharedTree | undefined,
  ): Promise<boolean> {
    const { env, now } = this.#options;
    const key = this.#keyFor(repository, await repositoryKey(repository));
    if (!key) return false;
    const before = await this.#indexOf(repository, previous, key);
    const files = previous && before.size > 0 ? await itemFiles(repository, previous) : [];
    const sessions: SharedSessionSummary[] = [];
    const items = new Map<string, SharedSession>();
    for (const row of rows) {
      const known = before.get(row.sessionId);
      if (known?.version === versionOf(row)) {
        sessions.push(known);
        continue;
      }
      const events = await eventsOf(row.sessionId, store);
      sessions.push(summaryOf(row, events, now()));
      items.set(row.sessionId, { v: 1, events });
    }
    const isKept = (id: string) => !items.has(id) && sessions.some((one) => one.sessionId === id);
    const kept = files.filter(({ path }) => isKept(basename(path)));
    if (items.size === 0 && kept.length === files.length && previous) return true;
    const index: SharedSessionsIndex = { v: 1, by: await this.#nameIn(repository), sessions };
    await publishTree(repository, { kind: "sessions", owner, key, previous, index, kept, items });
    countFeature("gitPublishesOk", { env });
    return true;
  }

  /** The first one who shares in a repository makes its key. */
  #keyFor({ root, env }: SharedRepository, known: RepositoryKey | undefined): TeamKey | undefined {
    if (known) return known.key;
    const word = basename(root)
      .replace(/[^A-Za-z0-9._-]+/g, "-")
      .slice(0, 50);
    const key = newTeamKey(
      `${word}-${hash("sha256", `${root}${this.#options.now()}`).slice(0, 6)}`,
    );
    saveTeamKey(key, env);
    return key;
  }

  /** Nothing when it was sealed with another key: then everything is shared anew. */
  async #indexOf(
    repository: SharedRepository,
    tree: SharedTree | undefined,
    key: TeamKey,
  ): Promise<Map<string, SharedSessionSummary>> {
    if (tree?.keyId !== key.name) return new Map();
    const index = await readSealed(repository, tree, "index", key).catch(() => undefined);
    const sessions = SharedSessionsIndex.safeParse(index).data?.sessions ?? [];
    return new Map(sessions.map((session) => [session.sessionId, session]));
  }

  async #nameIn({ root, env }: SharedRepository): Promise<string | null> {
    const signedIn = readCredentials(credentialsPath(env))?.displayName;
    const inGit = await gitText({ folder: root, env }, "config", "user.name");
    return signedIn ?? inGit ?? readDeviceConfig(env)?.identity.displayName ?? null;
  }
}

function versionOf({ lastEventAt, displayTitle, attributes }: SessionRow): string {
  return hash("sha256", JSON.stringify([lastEventAt, displayTitle, attributes.endedAt])).slice(
    0,
    16,
  );
}

function summaryOf(
  row: SessionRow,
  events: readonly EventEnvelope[],
  now: number,
): SharedSessionSummary {
  const { sessionId, displayTitle, attributes, startedAt } = row;
  const commits = events.flatMap(({ type, payload, occurredAt }) =>
    type === "git.commit.session_linked"
      ? [{ sha: String(Object(payload).sha), committedAt: occurredAt }]
      : [],
  );
  return {
    sessionId,
    title: displayTitle,
    agent: attributes.agent ?? null,
    createdAt: startedAt,
    endedAt: attributes.endedAt ?? null,
    published: new Date(now).toISOString(),
    version: versionOf(row),
    commits,
  };
}

async function eventsOf(sessionId: string, store: StoreCalls): Promise<EventEnvelope[]> {
  const events: EventEnvelope[] = [];
  for (let after: string | null | undefined; after !== null; ) {
    const page = await store.query("log.read", { sessionId, after });
    events.push(...page.events);
    after = page.cursor;
  }
  return events;
}
