import { z } from "zod";
import { filled } from "./events/fields.ts";

/** `citations` are the messages of the session that state it. */
export const DistilledClaim = z.object({ text: filled, citations: z.array(filled).min(1) });
export type DistilledClaim = z.infer<typeof DistilledClaim>;

const claims = z.array(DistilledClaim).default([]);

/** What one session concluded. Without an outcome to defend it abstains; the reason is not shown. */
export const Distillate = z.discriminatedUnion("status", [
  z.object({
    status: z.literal("ok"),
    /** A short title for list rows. */
    label: z.string().min(1).max(60).optional(),
    goal: DistilledClaim.optional(),
    outcome: DistilledClaim,
    decisions: claims,
    openQuestions: claims,
    deadEnds: claims,
  }),
  z.object({ status: z.literal("abstain"), reason: filled }),
]);
export type Distillate = z.infer<typeof Distillate>;
