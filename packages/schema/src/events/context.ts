import { z } from "zod";
import { BriefIssue } from "./briefs.ts";
import { PrincipalRef } from "./envelope.ts";
import { count, inWorkspace } from "./fields.ts";

export const ContextSurface = z.enum(["brief", "session_start", "prompt"]);
export type ContextSurface = z.infer<typeof ContextSurface>;

/** Why nothing was offered; never the text that did not reach. */
export const ContextAbstainReason = z.enum([
  "no_candidates",
  "below_threshold",
  "already_seen",
  "same_topic",
  "not_recallable",
]);
export type ContextAbstainReason = z.infer<typeof ContextAbstainReason>;

export const ContextDeliveredItem = z.object({
  /** The first event that it cites. */
  id: z.string().min(1).max(64),
  kind: z.string().min(1).max(40),
  score: z.number().min(0).max(1),
  /** Who is behind that event. */
  from: z.guid().optional(),
});
export type ContextDeliveredItem = z.infer<typeof ContextDeliveredItem>;

/** What ranked team context reached a person. Only `to` may read it. */
export const ContextDelivered = z
  .object({
    ...inWorkspace,
    to: PrincipalRef,
    surface: ContextSurface,
    /** The ranking and its version. */
    engine: z.string().min(1).max(40),
    sessionId: z.guid().optional(),
    issue: BriefIssue.optional(),
    items: z.array(ContextDeliveredItem).max(100),
    /** How many the reader could see before they were ranked. */
    candidates: count,
    abstained: ContextAbstainReason.optional(),
    latencyMs: count.optional(),
  })
  .refine(({ items, abstained }) => (items.length === 0) === (abstained !== undefined), {
    error: "an empty delivery says why it abstained, and only an empty one does",
  });
export type ContextDelivered = z.infer<typeof ContextDelivered>;
