import { z } from "zod";
import { CurationAnchor, MemoryType, StrategyRef, StrategySlot } from "../memory-claims.ts";
import { UtcDateTime } from "./envelope.ts";
import { count, filled, inWorkspace } from "./fields.ts";
import { GitObjectId } from "./git-share.ts";

export const MemoryRememberedPayload = z.object({
  ...inWorkspace,
  sessionId: z.guid().optional(),
  statement: filled,
  type: MemoryType.optional(),
  structured: z.record(z.string(), z.unknown()).optional(),
  /** The memory that this one replaces. */
  supersedes: filled.optional(),
});
export type MemoryRememberedPayload = z.infer<typeof MemoryRememberedPayload>;

export const EventFlaggedPayload = z.object({
  ...inWorkspace,
  eventId: z.string().min(1).max(64),
  reason: z.string().max(1000).optional(),
});
export type EventFlaggedPayload = z.infer<typeof EventFlaggedPayload>;

const memory = {
  ...inWorkspace,
  memoryId: z.string().min(1).max(64),
  memoryKind: z.enum(["remembered", "derived"]),
};

export const MemoryShareablePayload = z.object({ ...memory, shareable: z.boolean() });
export type MemoryShareablePayload = z.infer<typeof MemoryShareablePayload>;

const publishedMemory = {
  ...memory,
  /** "host/owner/name". */
  repo: z.string().min(1).max(400),
  contentId: GitObjectId,
  commit: GitObjectId,
};

export const MemoryPublishedPayload = z.object({
  ...publishedMemory,
  /** Spans that were masked before the person reviewed the file. */
  redactionHits: count,
});
export type MemoryPublishedPayload = z.infer<typeof MemoryPublishedPayload>;

export const MemoryUnpublishedPayload = z.object({
  ...publishedMemory,
  why: z.enum(["unpublished", "superseded", "left"]),
});
export type MemoryUnpublishedPayload = z.infer<typeof MemoryUnpublishedPayload>;

export const MemoryCurationAction = z.enum(["pinned", "corrected", "deprecated", "cleared"]);
export type MemoryCurationAction = z.infer<typeof MemoryCurationAction>;

/** A person's judgment of a claim. `memoryId` and `strategy` only say what the person looked at. */
export const MemoryCuratedPayload = z
  .object({
    ...inWorkspace,
    action: MemoryCurationAction,
    anchor: CurationAnchor,
    correctedStatement: filled.optional(),
    /** The event of an earlier curation that this one takes the place of. */
    replaces: filled.optional(),
    memoryId: z.guid().optional(),
    strategy: StrategyRef.optional(),
    note: filled.optional(),
  })
  .refine((it) => (it.action === "corrected") === (it.correctedStatement !== undefined), {
    error: "a correction carries its corrected statement, and only a correction does",
  })
  .refine((it) => it.action !== "cleared" || it.replaces !== undefined, {
    error: "clearing a curation names the curation it clears",
  });
export type MemoryCuratedPayload = z.infer<typeof MemoryCuratedPayload>;

/** Null empties the slot. */
export const StrategySlotSetPayload = z.object({
  ...inWorkspace,
  slot: StrategySlot,
  strategy: StrategyRef.nullable(),
});
export type StrategySlotSetPayload = z.infer<typeof StrategySlotSetPayload>;

/** What the model work was expected to take when the person asked for it. */
const Estimate = z.object({ sessions: count, usd: z.number().min(0) });

export const RederivationRequestedPayload = z.object({
  ...inWorkspace,
  strategies: z.array(StrategyRef).min(1),
  upTo: UtcDateTime,
  estimate: Estimate.optional(),
});
export type RederivationRequestedPayload = z.infer<typeof RederivationRequestedPayload>;

export const BackfillRequestedPayload = z.object({
  ...inWorkspace,
  sessionIds: z.array(z.guid()).min(1).max(5000),
  estimate: Estimate,
});
export type BackfillRequestedPayload = z.infer<typeof BackfillRequestedPayload>;
