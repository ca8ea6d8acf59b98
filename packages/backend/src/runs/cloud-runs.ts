import type { ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import type { Workspace } from "../read-context.ts";

/** What a workspace's cloud sessions used in a month. */
export interface CloudCosts {
  usd: number;
  /** What of it counts against the cap; all of it when left out. */
  countedUsd?: number;
  sandboxHours: number;
  /** In US dollars a month, null for none. Left out while the runtime cannot tell them. */
  caps?: { compute: number | null; tokens: number | null };
}

/** A workspace with cloud sessions. */
export interface CloudWorkspace
  extends Pick<ModelKeyStatus, "platformWorkspace" | "claudeCodeOnPlatformKey"> {
  /** `month` as "2026-03", by the clock of UTC. */
  costs(month: string): Promise<CloudCosts>;
}

/** The runtime of cloud sessions. It knows nothing of workspaces that have none. */
export type CloudRuns = (workspace: Workspace) => CloudWorkspace | undefined;
