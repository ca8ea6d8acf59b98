import type { ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import type { Workspace } from "../read-context.ts";

/** What a workspace's cloud sessions used in a month. */
export interface CloudCosts {
  usd: number;
  /** What of it counts against the cap; all of it when left out. */
  countedUsd?: number;
  sandboxHours: number;
  /** In US dollars a month, null for none. Left out while the cloud cannot tell them. */
  caps?: { compute: number | null; tokens: number | null };
}

/** A workspace with cloud sessions. */
export interface CloudWorkspace
  extends Pick<ModelKeyStatus, "platformWorkspace" | "claudeCodeOnPlatformKey"> {
  /** `month` as "2026-03", by the clock of UTC. */
  costs(month: string): Promise<CloudCosts>;
}

/** What is known of each workspace's cloud sessions; nothing for a workspace that has none. */
export type CloudRuns = (workspace: Workspace) => CloudWorkspace | undefined;
