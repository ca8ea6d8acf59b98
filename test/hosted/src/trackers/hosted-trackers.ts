import { randomUUID } from "node:crypto";
import { notFound, Refusal } from "@quillmere/backend/refusal.ts";
import type { SyncContext, Trackers } from "@quillmere/backend/trackers/trackers.ts";
import { issuePayload } from "@quillmere/daemon/linear/issue-event.ts";
import { LinearApi, LinearKeyRejected } from "@quillmere/daemon/linear/linear-api.ts";
import type { TrackerEntry, TrackerSyncStatus } from "@quillmere/schema/procedures/integrations.ts";
import { messageOf } from "@quillmere/schema/words.ts";

const LINEAR = {
  id: "linear",
  displayName: "Linear",
  summary: "Bring issues, projects and comments from Linear into this workspace.",
  credentialLabel: "Linear API key",
  scopeLabel: "Team (optional)",
  credentialHelpUrl: "https://linear.app/settings/account/security",
} satisfies Partial<TrackerEntry>;

interface Connection {
  id: string;
  api: LinearApi;
  account: { name: string };
  hint: string;
  team?: string;
  /** Issues changed before this time are here. */
  syncedUntil?: string;
  seen: Set<string>;
  status: TrackerSyncStatus;
}

/** The trackers of the service's workspaces. It forgets their keys when it stops. */
export class HostedTrackers implements Trackers {
  readonly #linearUrl: () => string;
  readonly #connections = new Map<string, Connection>();

  constructor(linearUrl: () => string) {
    this.#linearUrl = linearUrl;
  }

  entries({ workspace }: SyncContext): TrackerEntry[] {
    const known = this.#connections.get(workspace.workspaceId);
    if (!known) return [{ ...LINEAR, connected: false }];
    const { account, hint, team, status } = known;
    const scope = team ? { teamKey: team } : {};
    const connection = { account, scope, credentialKind: "api_key", credentialHint: hint } as const;
    return [{ ...LINEAR, connected: true, writable: false, connection, status: { ...status } }];
  }

  async connect(
    context: SyncContext,
    { provider, credential, scope }: { provider: string; credential: string; scope?: string },
  ): Promise<void> {
    if (provider !== "linear") throw notFound();
    const api = new LinearApi(credential, { QUILLMERE_LINEAR_URL: this.#linearUrl() });
    const { viewer, organization } = await api.viewer().catch((cause: unknown) => {
      if (!(cause instanceof LinearKeyRejected)) throw cause;
      const refusal = "Linear did not accept that key. Create a new one and paste it here.";
      throw new Refusal("BAD_REQUEST", refusal);
    });
    const connection: Connection = {
      id: randomUUID(),
      api,
      account: { name: organization.name },
      hint: `…${credential.slice(-4)}`,
      team: scope?.toUpperCase(),
      seen: new Set(),
      status: {
        running: false,
        ok: true,
        neverSynced: true,
        itemsCreated: 0,
        itemsUpdated: 0,
        live: { registered: false },
        skippedScopes: [],
      },
    };
    await context.append("quillmere.tracker.connection_created", {
      connectionId: connection.id,
      provider,
      credentialRef: connection.id,
      credentialHint: connection.hint,
      credentialKind: "api_key",
      account: organization,
      viewer,
    });
    this.#connections.set(context.workspace.workspaceId, connection);
    void this.#sync(context, connection);
  }

  resync(context: SyncContext, { full }: { full: boolean }): void {
    const connection = this.#connectionOf(context);
    if (full) connection.syncedUntil = undefined;
    void this.#sync(context, connection);
  }

  async disconnect(context: SyncContext, provider: string): Promise<void> {
    const { id: connectionId } = this.#connectionOf(context);
    this.#connections.delete(context.workspace.workspaceId);
    await context.append("quillmere.tracker.connection_ended", { connectionId, provider });
  }

  #connectionOf({ workspace }: SyncContext): Connection {
    const connection = this.#connections.get(workspace.workspaceId);
    if (!connection) throw notFound();
    return connection;
  }

  /** What went wrong stands in the status. */
  async #sync(context: SyncContext, connection: Connection): Promise<void> {
    const { status } = connection;
    if (status.running) return;
    Object.assign(status, { running: true, progress: { done: 0 }, lastError: undefined });
    try {
      await this.#read(context, connection);
      const lastSuccessAt = new Date(context.ports.clock()).toISOString();
      Object.assign(status, { ok: true, neverSynced: false, lastSuccessAt });
    } catch (error) {
      Object.assign(status, { ok: false, lastError: messageOf(error) });
    }
    Object.assign(status, { running: false, progress: undefined });
  }

  async #read(context: SyncContext, connection: Connection): Promise<void> {
    const { api, status, seen, team } = connection;
    for await (const page of api.issuesSince(connection.syncedUntil)) {
      const wanted = page.filter((issue) => !team || issue.team.key === team);
      for (const issue of wanted) {
        if (this.#connections.get(context.workspace.workspaceId) !== connection) return;
        const payload = issuePayload(issue, connection.id);
        const { updatedAt: at } = payload;
        const type = "quillmere.tracker.issue_synced";
        await context.append(type, payload, { at, key: `linear:${issue.id}:${at}` });
        if (seen.has(issue.id)) status.itemsUpdated += 1;
        else status.itemsCreated += 1;
        seen.add(issue.id);
        status.progress = { done: (status.progress?.done ?? 0) + 1 };
        if (at > (connection.syncedUntil ?? "")) connection.syncedUntil = at;
      }
    }
  }
}
