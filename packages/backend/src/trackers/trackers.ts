import type { IssuePriority, ItemStatus } from "@quillmere/schema/issues.ts";
import type { TrackerEntry } from "@quillmere/schema/procedures/integrations.ts";
import type { ReadContext } from "../read-context.ts";
import type { ActPayload, AppendAct } from "../store/act.ts";

/** What reading a tracker has at hand. It may outlast the call that began it. */
export interface SyncContext extends ReadContext {
  append: AppendAct<Promise<string>>;
  ports: { clock(): number };
}

/** What somebody changes of an issue. */
export interface IssueChange {
  title?: string;
  description?: string;
  status?: ItemStatus;
  priority?: IssuePriority;
  assigneePrincipalId?: string | null;
}

/** One version of an issue, as its tracker tells it. */
export type Ticket = ActPayload<"quillmere.tracker.issue_synced">;

/** The trackers that a hosted workspace can sync from. They keep the credentials, and run the syncs. */
export interface Trackers {
  entries(context: SyncContext): TrackerEntry[];
  /** Tries the credential, keeps it and begins to sync. Refuses in a sentence for the person. */
  connect(
    context: SyncContext,
    wanted: { provider: string; credential: string; scope?: string },
  ): Promise<void>;
  /** Joins a sync that runs. */
  resync(context: SyncContext, wanted: { provider: string; full: boolean }): void;
  disconnect(context: SyncContext, provider: string): Promise<void>;
  /** Changes an issue where it is kept. Refuses in a sentence for the person. */
  save(
    context: SyncContext,
    ticket: { provider: string; externalId: string },
    change: IssueChange,
  ): Promise<void>;
  /** Makes an issue at the tracker. Answers its first version there, or refuses as `save` does. */
  create(context: SyncContext, provider: string, issue: Required<IssueChange>): Promise<Ticket>;
}
