import { hash } from "node:crypto";
import { basename } from "node:path";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localRouteOfRoot } from "@quillmere/api-client/local-routes.ts";
import { countFailure, countFeature } from "@quillmere/api-client/usage/counts.ts";
import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import type { LocalStores, StoreCalls } from "../threads/local-stores.ts";
import { repositoryKeyName } from "./repository-config.ts";
import { repositoryName } from "./repository-key.ts";
import { type SealingKey, sealingKey } from "./sealing-key.ts";
import { type ShareableSession, shareableSessions, sharingHurdle } from "./shareable-sessions.ts";
import { takeBackMemories } from "./shared-memories.ts";
import {
  type SharedSession,
  type SharedSessionSummary,
  SharedSessionsIndex,
} from "./shared-sessions.ts";
import {
  fetchShared,
  itemFiles,
  openedIndex,
  publishTree,
  type SharedRepository,
  type SharedTree,
  treeOf,
} from "./shared-tree.ts";
import { agreedKey } from "./sharing-answers.ts";
import { heldKeyNames, newTeamKey, readTeamKey, saveTeamKey, type TeamKey } from "./team-key.ts";

/** A session is shared once nothing has happened in it for this long. */
const QUIET_MS = 60_000;

export interface PublisherOptions {
  env: Environment;
  stores: LocalStores;
  now(): number;
  log(line: string): void;
  signal: AbortSignal;
}

/** What a repository's git holds of this person. */
interface Published {
  /** The sharing rules and the keys at that time: while they are the same, only versions can differ. */
  terms: string;
  versions: Versions;
}

/** By session id: a text that changes whenever the session does. */
type Versions = ReadonlyMap<string, string>;

/** Publishes the person's sessions to the repositories that they share, sealed with the team's key. */
export class SessionPublisher {
  readonly #options: PublisherOptions;
  /** By root. */
  readonly #published = new Map<string, Published>();

  constructor(options: PublisherOptions) {
    this.#options = options;
  }

  async publish(): Promise<void> {
    const { env, log, signal } = this.#options;
    for (const root of readEnabledRoots(env)) {
      if (signal.aborted) return;
      try {
        await this.#publishRepository(root);
      } catch (error) {
        countFailure("gitPublish", { env });
        log(`Sharing in ${root}: ${messageOf(error)}`);
      }
    }
  }

  /** Also takes back what may not be there any more. */
  async #publishRepository(root: string): Promise<void> {
    const { env, stores } = this.#options;
    const owner = readDeviceConfig(env)?.identity.principalId;
    const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
    if (!owner || !remote) return;
    const hurdle = sharingHurdle(root, remote, env);
    if (hurdle === "unanswered") return;
    const store = stores(localRouteOfRoot(root, env).orgId);
    const { now } = this.#options;
    await takeBackMemories({ root, env }, { store, now, isOff: hurdle !== undefined });
    const sessions = hurdle ? [] : await shareableSessions(root, store, this.#options);
    const keys = [repositoryKeyName(root), agreedKey(root, env), heldKeyNames(env)];
    const terms = JSON.stringify([hurdle, keys]);
    const known = this.#published.get(root);
    if (known?.terms === terms && this.#isUpToDate(sessions, known.versions)) return;
    const repository = { root, env };
    if (hurdle && (await this.#isSharedElsewhere(repository, remote))) {
      this.#published.set(root, { terms, versions: new Map() });
      return;
    }
    if (!hurdle || (await treeOf(repository, "sessions", owner))) await fetchShared(repository);
    const versions = await this.#share(repository, sessions, store, owner);
    if (versions) this.#published.set(root, { terms, versions });
  }

  /** Another checkout of the same repository publishes to the same place. */
  async #isSharedElsewhere(repository: SharedRepository, remote: string): Promise<boolean> {
    const { root, env } = repository;
    const name = await repositoryName(repository);
    for (const other of readEnabledRoots(env)) {
      if (other === root || sharingHurdle(other, remote, env)) continue;
      if ((await repositoryName({ root: other, env })) === name) return true;
    }
    return false;
  }

  #isUpToDate(sessions: readonly ShareableSession[], published: Versions): boolean {
    const wanted = this.#wanted(sessions, published);
    return (
      wanted.size === published.size &&
      [...wanted].every(([sessionId, version]) => published.get(sessionId) === version)
    );
  }

  /** While somebody works in a session, what was shared of it before stays. */
  #wanted(sessions: readonly ShareableSession[], published: Versions): Versions {
    const now = this.#options.now();
    const wanted = new Map<string, string>();
    for (const { row, isFromHere } of sessions) {
      const shared = published.get(row.sessionId);
      const isQuiet = now - Date.parse(row.lastEventAt ?? row.startedAt) >= QUIET_MS;
      const isNew = isQuiet && (isFromHere || shared !== undefined);
      const version = isNew ? versionOf(row) : shared;
      if (version !== undefined) wanted.set(row.sessionId, version);
    }
    return wanted;
  }

  /** Answers nothing while the repository's key is not on this computer. */
  async #share(
    repository: SharedRepository,
    candidates: readonly ShareableSession[],
    store: StoreCalls,
    owner: string,
  ): Promise<Versions | undefined> {
    const { env, now } = this.#options;
    const previous = await treeOf(repository, "sessions", owner);
    const sharedBefore = await sessionsIn(repository, previous);
    const wanted = this.#wanted(candidates, versionsOf([...sharedBefore.values()]));
    if (!previous && wanted.size === 0) return wanted;
    const sealing = await sealingKey(repository);
    // Nothing new goes out before the person has the key and agreed to it. What they stopped sharing is
    // taken out all the same.
    const isHeld = sealing.kind === "unagreed" || sealing.kind === "missing";
    const key = this.#keyFor(repository, sealing);
    if (!key) return undefined;
    // Sealed with another key, everything is shared anew.
    const isSameKey = previous?.keyId === key.name;
    const files = isSameKey ? await itemFiles(repository, previous) : [];
    const sessions: SharedSessionSummary[] = [];
    const items = new Map<string, SharedSession>();
    for (const { row } of candidates) {
      const { sessionId } = row;
      if (!wanted.has(sessionId)) continue;
      const known = isSameKey ? sharedBefore.get(sessionId) : undefined;
      if (known && (isHeld || known.version === wanted.get(sessionId))) {
        sessions.push(known);
      } else if (!isHeld) {
        const events = await eventsOf(sessionId, store);
        sessions.push(summaryOf(row, events, now()));
        items.set(sessionId, { v: 1, events });
      }
    }
    const isKept = (id: string) => !items.has(id) && sessions.some((one) => one.sessionId === id);
    const kept = files.filter(({ path }) => isKept(basename(path)));
    const isChanged = !isSameKey || items.size > 0 || kept.length < files.length;
    if (isChanged) {
      const by = await nameToShare(repository);
      const name = await repositoryName(repository);
      const index: SharedSessionsIndex = { v: 1, by, repository: name, sessions };
      await publishTree(repository, { kind: "sessions", owner, key, previous, index, kept, items });
      countFeature("gitPublishesOk", { env });
    }
    // What is held back counts as published: it is looked at again once the terms are others.
    return isHeld ? wanted : versionsOf(sessions);
  }

  /** The first one who shares in a repository makes its key. */
  #keyFor({ root, env }: SharedRepository, sealing: SealingKey): TeamKey | undefined {
    if (sealing.kind === "usable") return sealing.key;
    if (sealing.kind !== "none")
      return sealing.before ? readTeamKey(sealing.before, env) : undefined;
    const word = basename(root)
      .replace(/[^A-Za-z0-9._-]+/g, "-")
      .slice(0, 50);
    const key = newTeamKey(
      `${word}-${hash("sha256", `${root}${this.#options.now()}`).slice(0, 6)}`,
    );
    saveTeamKey(key, env);
    return key;
  }
}

/** The person's name, as teammates read it beside what they share. */
export async function nameToShare({ root, env }: SharedRepository): Promise<string | null> {
  const signedIn = readCredentials(credentialsPath(env))?.displayName;
  const inGit = await gitText({ folder: root, env }, "config", "user.name");
  return signedIn ?? inGit ?? readDeviceConfig(env)?.identity.displayName ?? null;
}

/** The sessions in a tree, by id; none when its key is not on this computer. */
async function sessionsIn(
  repository: SharedRepository,
  tree: SharedTree | undefined,
): Promise<Map<string, SharedSessionSummary>> {
  const index = tree && (await openedIndex(repository, tree));
  const sessions = SharedSessionsIndex.safeParse(index).data?.sessions ?? [];
  return new Map(sessions.map((session) => [session.sessionId, session]));
}

function versionsOf(sessions: readonly SharedSessionSummary[]): Versions {
  return new Map(sessions.map(({ sessionId, version }) => [sessionId, version]));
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
  const commits = events.flatMap(({ type, payload, occurredAt: committedAt }) => {
    const { sha }: Record<string, unknown> = Object(payload);
    return type === "git.commit.session_linked" ? [{ sha: String(sha), committedAt }] : [];
  });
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
