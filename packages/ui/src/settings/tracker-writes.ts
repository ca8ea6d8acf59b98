import type { NativeMoveReport } from "@quillmere/schema/procedures/integrations.ts";
import type { SettingsResult } from "./settings-result.ts";
import type { OpenWebFlow } from "./web-flow.tsx";

/** The trackers are read again after each of these. */
export interface TrackerWrites {
  onConnect: (wanted: {
    provider: string;
    credential: string;
    scope?: string;
  }) => Promise<SettingsResult>;
  onResync: (provider: string, full: boolean) => Promise<SettingsResult>;
  onDisconnect: (provider: string) => Promise<SettingsResult>;
  onMove: (dryRun: boolean) => Promise<SettingsResult<NativeMoveReport>>;
  /** A consent screen is the web app's. */
  onOpenWeb?: OpenWebFlow;
}
