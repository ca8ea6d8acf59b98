import { z } from "zod";
import { UtcDateTime } from "./events/envelope.ts";
import { count, trimmed } from "./events/fields.ts";
import { SHA256 } from "./ids.ts";
import { PolicyRepoKey } from "./team-policy.ts";

/** The two hosted storage levels, which only a promotion reaches. */
export const PromotionLevel = z.literal([3, 4]);
export type PromotionLevel = z.infer<typeof PromotionLevel>;

/** Over event ids. */
const digest = z.string().regex(SHA256);
const eventId = z.string().length(26);

const ofPromotion = {
  workspaceId: z.guid(),
  promotionId: z.guid(),
  /** Null: every repository of the team. */
  repo: PolicyRepoKey.nullable(),
};

/** What an admin's computer counted before asking for consent. */
export const PromotionPreviewSummary = z.strictObject({
  events: count,
  sessions: count,
  privateSessions: count,
  memories: count,
  firstAt: UtcDateTime.nullable(),
  lastAt: UtcDateTime.nullable(),
  digest,
});
export type PromotionPreviewSummary = z.infer<typeof PromotionPreviewSummary>;

export const PromotionConsent = z.strictObject({
  ...ofPromotion,
  level: PromotionLevel,
  preview: PromotionPreviewSummary,
  /** The sentence that the admin agreed to, word for word. */
  consent: trimmed(1, 1000),
});
export type PromotionConsent = z.infer<typeof PromotionConsent>;

/** What one computer sent, all its runs together. The two local ids say whose log it was. */
export const PromotionUpload = z.strictObject({
  ...ofPromotion,
  localWorkspaceId: z.guid(),
  localPrincipalId: z.guid(),
  events: count,
  inserted: count,
  lastEventId: eventId.nullable(),
});
export type PromotionUpload = z.infer<typeof PromotionUpload>;

export const RepositoryPromotion = z.strictObject({
  promotionId: z.guid(),
  repo: ofPromotion.repo,
  level: PromotionLevel,
  promotedAt: UtcDateTime,
  promotedBy: z.guid().nullable(),
  /** The event that recorded it. */
  eventId,
});
export type RepositoryPromotion = z.infer<typeof RepositoryPromotion>;

export const ExportedEvents = z.strictObject({ events: count, digest });
export type ExportedEvents = z.infer<typeof ExportedEvents>;

/** `derived` counts the rows by table. */
export const DeletedRows = z.strictObject({
  events: count,
  sessions: count,
  derived: z.record(z.string().min(1).max(80), count),
});
export type DeletedRows = z.infer<typeof DeletedRows>;

/** A promotion taken back: its events were exported, then deleted. */
export const PromotionRevert = z.strictObject({
  ...ofPromotion,
  fromLevel: PromotionLevel,
  exported: ExportedEvents,
  deleted: DeletedRows,
  reason: trimmed(1, 500),
});
export type PromotionRevert = z.infer<typeof PromotionRevert>;

export const RepositoryExportDeletion = z.strictObject({
  workspaceId: z.guid(),
  repo: PolicyRepoKey,
  exported: ExportedEvents.extend({
    /** Where the files went. */
    locations: z.array(z.string().min(1).max(500)).min(1).max(20),
  }),
  deleted: DeletedRows,
  reason: trimmed(1, 500),
});
export type RepositoryExportDeletion = z.infer<typeof RepositoryExportDeletion>;

/** The first record of a promotion export file. */
export const PromotionExportHeader = z.strictObject({
  kind: z.literal("quillmere-promotion-export"),
  v: z.literal(1),
  tenantId: z.guid(),
  workspaceId: z.guid(),
  repo: ofPromotion.repo,
  exportedAt: UtcDateTime,
  eventCount: count,
  /** Over the ids in the file's order: checked before the events are deleted. */
  digest,
  /** The person who exported, under all their ids: an import gives them the events back. */
  principalIds: z.array(z.guid()),
});
export type PromotionExportHeader = z.infer<typeof PromotionExportHeader>;
