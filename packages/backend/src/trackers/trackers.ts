import type { TrackerEntry } from "@quillmere/schema/procedures/integrations.ts";
import type { MainContext } from "../context.ts";

/** The trackers that a hosted workspace can sync from. They keep the credentials, and run the syncs. */
export interface Trackers {
  entries(context: MainContext): TrackerEntry[];
  /** Tries the credential, keeps it and begins to sync. Refuses in a sentence for the person. */
  connect(
    context: MainContext,
    wanted: { provider: string; credential: string; scope?: string },
  ): Promise<void>;
  /** Joins a sync that runs. */
  resync(context: MainContext, wanted: { provider: string; full: boolean }): void;
  disconnect(context: MainContext, provider: string): Promise<void>;
}
