/*
 * Holds the tracker connections of each workspace in memory and keeps the workspace's issues in
 * step with them. Connecting checks the key, appends an event, stores the connection and starts a
 * sync that nobody waits for; its outcome is read from the connection's `status` through
 * `entries`. Syncs read over HTTP with `LinearApi`, whichever the provider, while `save` and
 * `create` call the scripted tracker object directly. The map is also how a running sync learns
 * that it is obsolete: it stops once its connection is no longer the stored one.
 */
import { randomUUID } from "node:crypto";
import { noteTicket } from "@quillmere/backend/issues/tracker-issues.ts";
import { notFound, Refusal } from "@quillmere/backend/refusal.ts";
import type {
  IssueChange,
  SyncContext,
  Ticket,
  Trackers,
} from "@quillmere/backend/trackers/trackers.ts";
import { issuePayload } from "@quillmere/daemon/linear/issue-event.ts";
import {
  LinearApi,
  type LinearIssue,
  LinearKeyRejected,
} from "@quillmere/daemon/linear/linear-api.ts";
import { TrackerSource } from "@quillmere/schema/events/trackers.ts";
import { ITEM_STATUS_NAME } from "@quillmere/schema/issues.ts";
import type { TrackerEntry, TrackerSyncStatus } from "@quillmere/schema/procedures/integrations.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { SCRIPTED_LINEAR_KEY, type ScriptedTracker } from "./scripted-tracker.ts";
import { TRACKERS } from "./tracker-list.ts";

/** After so many failed syncs in a row the next one waits. */
const PATIENCE = 3;
/**
 * Fifteen minutes, added to the service's clock to give `breakerOpenUntil`.
 */
const PAUSE_MS = 15 * 60_000;

type Access = "read" | "write";

interface Connection {
  /**
   * Stands for the connection in its events and, through `ticketOf`, in the tickets it brings.
   */
  id: string;
  provider: TrackerSource;
  api: LinearApi;
  account: { name: string };
  hint: string;
  /** What its consent screen allowed; none with a person's key. */
  access?: Access;
  /**
   * Only issues of the team with this key are taken; without one, those of all teams are.
   */
  team?: string;
  /** Issues changed before this time are here. */
  syncedUntil?: string;
  /**
   * Ids of the issues this connection has noted. They outlast a full resync, so issues read again
   * count as updated, not created.
   */
  seen: Set<string>;
  /**
   * Failed syncs in a row; one success sets it back to zero.
   */
  failures: number;
  /**
   * Changed in place by `#sync`, `#read` and `save`, so this one object must stay with the
   * connection for its whole life.
   */
  status: TrackerSyncStatus;
}

export interface TrackerOutside {
  tracker: ScriptedTracker;
  url: string;
}

/** The trackers of the service's workspaces. It forgets their keys when it stops. */
export class HostedTrackers implements Trackers {
  readonly #outside: (provider: string) => TrackerOutside | undefined;
  /** By workspace and tracker. */
  readonly #connections = new Map<string, Connection>();

  constructor(outside: (provider: string) => TrackerOutside | undefined) {
    this.#outside = outside;
  }

  entries({ workspace }: SyncContext): TrackerEntry[] {
    // Each listed tracker gets an entry, connected or not. `access` decides its form: with it the
    // entry has `writable` and says "oauth", without it the entry shows the key's hint.
    return TRACKERS.map((tracker) => {
      const known = this.#connections.get(`${workspace.workspaceId} ${tracker.id}`);
      if (!known) return { ...tracker, connected: false };
      const { account, hint, team, status, access } = known;
      return {
        ...tracker,
        connected: true,
        ...(access && { writable: access === "write" }),
        connection: {
          account,
          scope: team ? { teamKey: team } : {},
          ...(access
            ? { credentialKind: "oauth" }
            : { credentialKind: "api_key", credentialHint: hint }),
        },
        status: { ...status },
      };
    });
  }

  async connect(
    context: SyncContext,
    { provider, credential, scope }: { provider: string; credential: string; scope?: string },
  ): Promise<void> {
    // Team keys are compared exactly in `#read`, so "har" has to become "HAR" here. An empty scope
    // filters nothing.
    await this.#connect(context, provider, { credential, team: scope?.toUpperCase() });
  }

  /** Somebody agreed on the tracker's own consent screen. */
  async authorize(context: SyncContext, provider: string, access: Access): Promise<void> {
    await this.#connect(context, provider, { credential: SCRIPTED_LINEAR_KEY, access });
  }

  resync(context: SyncContext, { provider, full }: { provider: string; full: boolean }): void {
    const connection = this.#connectionOf(context, provider);
    // Without a start time the next read asks for every issue again.
    if (full) connection.syncedUntil = undefined;
    // Not awaited: the caller gets its answer at once, and `#sync` puts a failure into the status
    // instead of throwing.
    void this.#sync(context, connection);
  }

  async disconnect(context: SyncContext, provider: string): Promise<void> {
    const { id: connectionId } = this.#connectionOf(context, provider);
    // Removed before the event is awaited, so a sync still reading stops at its next issue.
    this.#connections.delete(`${context.workspace.workspaceId} ${provider}`);
    await context.append("quillmere.tracker.connection_ended", { connectionId, provider });
  }

  async save(
    context: SyncContext,
    { provider, externalId }: { provider: string; externalId: string },
    change: IssueChange,
  ): Promise<void> {
    const { status } = this.#connectionOf(context, provider);
    const tracker = this.#outside(provider)?.tracker;
    // One refusal covers a missing tracker, an unknown issue and a title that the tracker turns
    // down.
    if (!tracker?.change(externalId, change, context.workspace.members)) throw refusedBy(provider);
    // Only connections made by consent are registered for live updates; for them a saved change
    // counts as a delivery.
    if (status.live.registered) status.live.lastDeliveryAt = timeOf(context);
  }

  async create(
    context: SyncContext,
    provider: string,
    fields: Required<IssueChange>,
  ): Promise<Ticket> {
    // Looked up before the tracker is asked, so that nothing is created there for a workspace
    // without a connection.
    const connection = this.#connectionOf(context, provider);
    const issue = this.#outside(provider)?.tracker.create(fields, context.workspace.members);
    if (!issue) throw refusedBy(provider);
    return ticketOf(issue, connection);
  }

  async #connect(
    context: SyncContext,
    name: string,
    { credential, team, access }: { credential: string; team?: string; access?: Access },
  ): Promise<void> {
    // `safeParse` gives undefined for an unknown name, so that ends as "not found" just like a
    // provider with no tracker behind it.
    const provider = TrackerSource.safeParse(name).data;
    const outside = this.#outside(name);
    if (!provider || !outside) throw notFound();
    const api = new LinearApi(credential, { QUILLMERE_LINEAR_URL: outside.url });
    // The first call with the key serves as its test, before anything is recorded. Only a rejected
    // key becomes a refusal that the person can act on; other errors pass through unchanged.
    const { viewer, organization } = await api.viewer().catch((cause: unknown) => {
      if (!(cause instanceof LinearKeyRejected)) throw cause;
      const refusal = `${nameOf(provider)} did not accept that key. Create a new one and paste it here.`;
      throw new Refusal("BAD_REQUEST", refusal);
    });
    const connection: Connection = {
      id: randomUUID(),
      provider,
      api,
      account: { name: organization.name },
      hint: `…${credential.slice(-4)}`,
      access,
      team,
      seen: new Set(),
      failures: 0,
      status: {
        running: false,
        ok: true,
        neverSynced: true,
        itemsCreated: 0,
        itemsUpdated: 0,
        live: { registered: access !== undefined },
        skippedScopes: outside.tracker.privateTeams.map((privateTeam) => ({ name: privateTeam })),
      },
    };
    // Appended before the connection is stored: if this fails, no connection is left without its
    // event.
    await context.append("quillmere.tracker.connection_created", {
      connectionId: connection.id,
      provider,
      credentialRef: connection.id,
      credentialHint: connection.hint,
      credentialKind: access ? "oauth" : "api_key",
      ...(access && { scope: { access } }),
      account: organization,
      viewer,
    });
    // Connecting again replaces the earlier connection, and with it the known ids, the failure
    // count and the sync position.
    this.#connections.set(`${context.workspace.workspaceId} ${provider}`, connection);
    void this.#sync(context, connection);
  }

  #connectionOf({ workspace }: SyncContext, provider: string): Connection {
    const connection = this.#connections.get(`${workspace.workspaceId} ${provider}`);
    if (!connection) throw notFound();
    return connection;
  }

  /** What went wrong stands in the status. */
  async #sync(context: SyncContext, connection: Connection): Promise<void> {
    const { status } = connection;
    // There is no await between this check and setting `running`, so two calls cannot both get
    // past it. The second returns without queuing a sync.
    if (status.running) return;
    Object.assign(status, { running: true, progress: { done: 0 }, lastError: undefined });
    try {
      await this.#read(context, connection);
      connection.failures = 0;
      const lastSuccessAt = timeOf(context);
      Object.assign(status, { ok: true, neverSynced: false, lastSuccessAt });
    } catch (error) {
      // `neverSynced` is left alone here, so a connection whose first sync failed still says that
      // it never synced.
      connection.failures += 1;
      Object.assign(status, { ok: false, lastError: messageOf(error) });
    }
    // With `PATIENCE` at 3, two failures give undefined and the third gives a time fifteen minutes
    // ahead. A success also gives undefined, which clears an earlier pause.
    const breakerOpenUntil =
      connection.failures >= PATIENCE ? timeOf(context, PAUSE_MS) : undefined;
    Object.assign(status, { running: false, progress: undefined, breakerOpenUntil });
  }

  async #read(context: SyncContext, connection: Connection): Promise<void> {
    const { api, provider, status, seen, team } = connection;
    // The start time is inclusive at the scripted tracker, so the last issue of one sync comes
    // again in the next and counts as updated.
    for await (const page of api.issuesSince(connection.syncedUntil)) {
      for (const issue of page.filter((one) => !team || one.team.key === team)) {
        const place = `${context.workspace.workspaceId} ${provider}`;
        // Asked again for each issue, because the workspace may disconnect or reconnect during any
        // await. Compares the object itself, since a new connection has the same key in the map.
        if (this.#connections.get(place) !== connection) return;
        await noteTicket(context, ticketOf(issue, connection));
        if (seen.has(issue.id)) status.itemsUpdated += 1;
        else status.itemsCreated += 1;
        seen.add(issue.id);
        // Brought to one ISO form in UTC, so that comparing the strings compares the times.
        const at = new Date(issue.updatedAt).toISOString();
        // Keeps the latest time whatever the order: issues of 10:00, 12:00 and 11:00 leave 12:00.
        if (at > (connection.syncedUntil ?? "")) connection.syncedUntil = at;
        status.progress = { done: (status.progress?.done ?? 0) + 1 };
      }
    }
  }
}

/** What its tracker does not tell of an issue stays as it is here. */
function ticketOf(issue: LinearIssue, { id, provider }: Connection): Ticket {
  // `project` is taken out so that the ticket lacks the key when there is none, instead of
  // carrying an empty value.
  const { project, ...told } = issuePayload(issue, id);
  // Goes by the state's name, because the scripted tracker gives "started" as the type both for
  // work in progress and for review.
  const isInReview = told.statusName === ITEM_STATUS_NAME.in_review;
  return {
    ...told,
    provider,
    ...(project && { project }),
    ...(isInReview && { statusCategory: "in_review" }),
  };
}

const timeOf = ({ ports }: SyncContext, laterMs = 0) =>
  new Date(ports.clock() + laterMs).toISOString();

const nameOf = (provider: string) => TRACKERS.find(({ id }) => id === provider)?.displayName;

/**
 * Only builds the refusal; the callers throw it.
 */
const refusedBy = (provider: string) =>
  new Refusal("BAD_REQUEST", `${nameOf(provider)} did not take this issue.`);
