import { z } from "zod";
import { EventId, IsoDateTime, MemoryId, TenantId } from "./events/envelope.ts";
import { filled, positive } from "./events/fields.ts";

/** What a person may say a remembered statement is. */
export const MemoryType = z.enum([
  "Decision",
  "Fact",
  "Process",
  "OwnershipClaim",
  "Commitment",
  "Relationship",
  "DeadEnd",
]);
export type MemoryType = z.infer<typeof MemoryType>;

export const ClaimTypeName = z
  .string()
  .regex(/^[A-Z][A-Za-z]{1,39}$/, "a claim type is a PascalCase name");
export type ClaimTypeName = z.infer<typeof ClaimTypeName>;

/** What derived a claim. */
export const StrategyRef = z.object({
  name: z.string().regex(/^[a-z][a-z0-9-]{0,39}$/, "a strategy name is lowercase kebab"),
  version: positive,
});
export type StrategyRef = z.infer<typeof StrategyRef>;

/** At most two strategies are live at once, one in each slot. */
export const StrategySlot = z.enum(["active", "shadow"]);
export type StrategySlot = z.infer<typeof StrategySlot>;

export const Curation = z.enum(["none", "pinned", "corrected", "deprecated"]);
export type Curation = z.infer<typeof Curation>;

/**
 * What a curation is about. Claims are derived anew and lose their ids, so it names the events
 * that were cited, and the statement to tell apart the claims of one event.
 */
export const CurationAnchor = z.object({
  type: ClaimTypeName,
  statement: filled,
  citations: z.array(EventId).min(1, "a curation anchors on at least one cited event"),
});
export type CurationAnchor = z.infer<typeof CurationAnchor>;

export const EventRef = z.object({ eventId: EventId });
export type EventRef = z.infer<typeof EventRef>;

export const MemoryRef = MemoryId;
export type MemoryRef = z.infer<typeof MemoryRef>;

/** One statement of team memory, with the events that support it. */
export const MemoryClaim = z.object({
  id: MemoryId,
  tenantId: TenantId,
  type: ClaimTypeName,
  strategy: StrategyRef.optional(),
  statement: filled,
  structured: z.record(z.string(), z.unknown()).default({}),
  provenance: z.array(EventRef).min(1, "a memory must cite at least one event"),
  confidence: z.number().min(0).max(1),
  validFrom: IsoDateTime,
  validTo: IsoDateTime.optional(),
  supersededBy: MemoryRef.optional(),
  curation: Curation.default("none"),
});
export type MemoryClaim = z.infer<typeof MemoryClaim>;

/** Whether a curation belongs to a claim that was derived after it was made. */
export function isAnchoredOn(
  anchor: CurationAnchor,
  claim: Pick<MemoryClaim, "type" | "statement" | "provenance">,
): boolean {
  const cited = new Set(anchor.citations);
  return (
    claim.type === anchor.type &&
    claim.provenance.some(({ eventId }) => cited.has(eventId)) &&
    saysTheSame(claim.statement, anchor.statement)
  );
}

/** Spelling, case and punctuation may differ. A text without words says nothing. */
function saysTheSame(one: string, other: string): boolean {
  const words = wordsOf(one);
  return words !== "" && words === wordsOf(other);
}

/** A statement without its spelling: words in lower case, one space between them. */
export function wordsOf(statement: string): string {
  return (
    statement
      .normalize("NFKC")
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  ).join(" ");
}
