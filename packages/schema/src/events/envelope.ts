import { z } from "zod";
import { EVENT_ID } from "../ids.ts";
import { count, filled, positive } from "./fields.ts";

export const EventId = z.string().regex(EVENT_ID);
export type EventId = z.infer<typeof EventId>;

export const TenantId = z.guid();
export type TenantId = z.infer<typeof TenantId>;

export const EntityId = z.guid();
export type EntityId = z.infer<typeof EntityId>;

export const EdgeId = z.guid();
export type EdgeId = z.infer<typeof EdgeId>;

/** A derived claim has a UUID, a remembered one the id of its event. */
export const MemoryId = z.string().min(1).max(64);
export type MemoryId = z.infer<typeof MemoryId>;

/** "quillmere" for what a person or the service does, else a harness id, a tracker or "git". */
export const Source = filled;
export type Source = z.infer<typeof Source>;

/** An object's natural key: every store derives the same entity id from it. */
export const SourceKey = z.object({ source: Source, sourceId: filled });
export type SourceKey = z.infer<typeof SourceKey>;

export const PrincipalRef = z.object({ id: z.guid(), kind: z.enum(["human", "agent"]) });
export type PrincipalRef = z.infer<typeof PrincipalRef>;

/** An ISO date and time, in UTC or with an offset. */
export const IsoDateTime = z.iso.datetime({ offset: true });
export type IsoDateTime = z.infer<typeof IsoDateTime>;

/** An ISO date and time that ends in "Z". */
export const UtcDateTime = z.iso.datetime();
export type UtcDateTime = z.infer<typeof UtcDateTime>;

/** The object whose readers may read an event. A "principal" is the only reader of its events. */
export const SecurableRef = z.object({
  kind: z.enum(["session", "item", "doc", "memory_source", "principal", "workspace"]),
  id: filled,
});
export type SecurableRef = z.infer<typeof SecurableRef>;

/**
 * A principal named in a text. `at` is the place of the "@" and `length` the whole mention, both
 * in UTF-16 units; mentions written before these were stamped have neither.
 */
export const MentionRef = PrincipalRef.extend({
  at: count.optional(),
  length: positive.optional(),
});
export type MentionRef = z.infer<typeof MentionRef>;

/** One immutable event of the log. `id` orders the log; `type` says which record `payload` is. */
export const EventEnvelope = z.object({
  id: EventId,
  tenantId: TenantId,
  source: Source,
  sourceId: filled,
  type: filled,
  actor: PrincipalRef,
  occurredAt: IsoDateTime,
  ingestedAt: IsoDateTime,
  payload: z.unknown(),
  rawRef: z
    .string()
    .regex(/^s3:\/\/./, "must be an s3:// URI")
    .optional(),
  securable: SecurableRef,
  workspaceId: z.guid().optional(),
  sessionId: z.guid().optional(),
  entityRefs: z.array(SourceKey).optional(),
});
export type EventEnvelope = z.infer<typeof EventEnvelope>;
