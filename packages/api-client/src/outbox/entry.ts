import { randomBytes } from "node:crypto";
import { z } from "zod";

/** A write that waits for its backend. What `op` and `input` mean is between who queues and who sends. */
export const OutboxEntry = z.looseObject({
  v: z.literal(1),
  /** Stays with the write through every attempt, so that the backend does it once. */
  id: z.string().min(1),
  op: z.string().min(1),
  input: z.unknown().optional(),
  enqueuedAt: z.string(),
  /** The account that the write belongs to. */
  owner: z.string().optional().catch(undefined),
  ownerName: z.string().optional().catch(undefined),
  workspace: z.string().optional().catch(undefined),
  /** The account that wrote it, if somebody else chose to send it as their own. */
  adoptedFrom: z
    .object({ owner: z.string(), ownerName: z.string().optional() })
    .optional()
    .catch(undefined),
});
export type OutboxEntry = z.infer<typeof OutboxEntry>;

const SEQUENCE_END = 1_000_000;
let sequence = 0;

/** Names sort by the time of queueing, then by the order within one process. */
export function entryName(now: number): string {
  sequence = (sequence + 1) % SEQUENCE_END;
  const parts = [
    String(now).padStart(15, "0"),
    String(sequence).padStart(6, "0"),
    String(process.pid).padStart(7, "0"),
    randomBytes(4).toString("hex"),
  ];
  return `${parts.join("-")}.json`;
}
