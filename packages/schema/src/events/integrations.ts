import { z } from "zod";

/** A provider's own name for what is synced: "*", "team:ENG", "repo:acme/app". */
export const SyncScope = z.string().min(1).max(300);
export type SyncScope = z.infer<typeof SyncScope>;

/** How far a sync has come. */
export const IntegrationSyncCursor = z.object({
  provider: z.string().min(1).max(64),
  /** The provider's own workspace. */
  providerOrgId: z.string().min(1).max(200),
  accountId: z.string().min(1).max(200),
  scope: SyncScope,
  /** Only the provider reads and orders it. */
  cursor: z.string().min(1).max(500),
  /** Absent on the first syncs, which all ran on Local. */
  home: z.enum(["local", "hosted"]).optional(),
  workspaceId: z.guid().optional(),
});
export type IntegrationSyncCursor = z.infer<typeof IntegrationSyncCursor>;

/** The natural key of an entity whose id was minted before ids were derived from the key. */
export const EntityRemapped = z.object({
  entityId: z.guid(),
  entityType: z.string().min(1).max(64),
  source: z.string().min(1).max(64),
  sourceId: z.string().min(1).max(1000),
  workspaceId: z.guid().optional(),
});
export type EntityRemapped = z.infer<typeof EntityRemapped>;
