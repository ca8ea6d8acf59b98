import { z } from "zod";
import { count } from "./events/fields.ts";
import { AgentQuestion, PermissionOption } from "./events/runs.ts";

/** The sections of the queue, as every surface orders them. A session stands in the first that fits. */
export const ATTENTION_BUCKETS = ["needs_you", "collision", "ready_for_review", "running"] as const;
export const AttentionBucket = z.enum(ATTENTION_BUCKETS);
export type AttentionBucket = z.infer<typeof AttentionBucket>;

/** Why a session needs its person, most blocking first. */
export const AttentionReason = z.enum(["permission", "question", "failed"]);
export type AttentionReason = z.infer<typeof AttentionReason>;

/** What a session is doing, as far as its log tells. */
export const AttentionStatus = z.enum(["running", "needs_input", "idle", "finished", "failed"]);
export type AttentionStatus = z.infer<typeof AttentionStatus>;

const upTo = (limit: number) => z.string().max(limit);
const filledUpTo = (limit: number) => z.string().min(1).max(limit);

/** What a session works toward. */
export const AttentionGoal = z.object({
  kind: z.enum(["issue", "epic", "none"]),
  ref: upTo(100).nullable(),
  title: upTo(500).nullable(),
});
export type AttentionGoal = z.infer<typeof AttentionGoal>;

/** A permission prompt or a question that waits for its answer. */
export const AttentionPermission = z.object({
  requestId: filledUpTo(200),
  tool: filledUpTo(200),
  /** The harness's sentence for the request. */
  title: upTo(1000).nullable(),
  /** The command or the file. */
  detail: upTo(8000).nullable(),
  /** Equal for identical prompts only, so that one answer can serve them all. */
  fingerprint: filledUpTo(128),
  askedAt: z.string(),
  /** Shown by label, answered by id. Without any, the session's page answers it. */
  options: z.array(PermissionOption).max(5),
  questions: z.array(AgentQuestion).max(4).optional(),
});
export type AttentionPermission = z.infer<typeof AttentionPermission>;

/** Other live sessions that edit the same files. */
export const AttentionCollision = z.object({
  files: z.array(upTo(1000)).max(20),
  with: z
    .array(
      z.object({
        sessionId: filledUpTo(200),
        personName: upTo(200).nullable(),
        harness: upTo(40).nullable(),
      }),
    )
    .max(20),
});
export type AttentionCollision = z.infer<typeof AttentionCollision>;

/** The outcome of a finished session, with the message events that it rests on. */
export const AttentionWhy = z.object({
  text: filledUpTo(2000),
  citations: z.array(z.string().min(1)).min(1).max(20),
});
export type AttentionWhy = z.infer<typeof AttentionWhy>;

export const AttentionRow = z.object({
  sessionId: filledUpTo(200),
  bucket: AttentionBucket,
  /** Set in "needs_you" only. */
  reason: AttentionReason.nullable(),
  status: AttentionStatus,
  title: upTo(500).nullable(),
  harness: upTo(40).nullable(),
  /** The newest line worth reading. */
  lastLine: upTo(500).nullable(),
  files: z.object({ count, sample: z.array(upTo(1000)).max(5) }),
  startedAt: z.string(),
  lastEventAt: z.string().nullable(),
  /** Up to the last event, of a live session up to the queue's `generatedAt`. */
  elapsedMs: count,
  costUsd: z.number().min(0).nullable(),
  goal: AttentionGoal,
  repo: upTo(300).nullable(),
  /** `mine`: the reader started or joined the session. */
  person: z.object({
    id: upTo(200).nullable(),
    name: upTo(200).nullable(),
    mine: z.boolean(),
  }),
  /** From this store, or from a teammate's device. */
  origin: z.enum(["store", "relay"]),
  runsOn: z.enum(["cloud", "machine"]).nullable().optional(),
  permission: AttentionPermission.nullable(),
  collision: AttentionCollision.nullable(),
  why: AttentionWhy.nullable(),
});
export type AttentionRow = z.infer<typeof AttentionRow>;

/** Rows toward one goal, most urgent first. `key`: "issue:W-12", "epic:…" or "none". */
export const AttentionGroup = z.object({
  key: filledUpTo(200),
  goal: AttentionGoal,
  rows: z.array(AttentionRow),
});
export type AttentionGroup = z.infer<typeof AttentionGroup>;

export const AttentionSection = z.object({
  bucket: AttentionBucket,
  count,
  /** Empty for "running" unless it was asked for. */
  groups: z.array(AttentionGroup),
});
export type AttentionSection = z.infer<typeof AttentionSection>;

export const AttentionQueue = z.object({
  generatedAt: z.string(),
  /** All four, in the order of `ATTENTION_BUCKETS`. */
  sections: z.array(AttentionSection).length(ATTENTION_BUCKETS.length),
  counts: z.object({
    needsYou: count,
    collisions: count,
    readyForReview: count,
    running: count,
  }),
  considered: count,
  /** The oldest active sessions were left out. */
  truncated: z.boolean(),
});
export type AttentionQueue = z.infer<typeof AttentionQueue>;

export const AttentionQueueRequest = z.object({
  /** "mine" also has the collisions that touch the reader's sessions. */
  scope: z.enum(["mine", "team"]).default("mine"),
  /** Give the rows of "running" too, not only their count. */
  expandRunning: z.boolean().default(false),
  /** How far back a finished session still waits for review. */
  windowHours: z.int().min(1).max(336).default(72),
});
export type AttentionQueueRequest = z.infer<typeof AttentionQueueRequest>;

const PresenceRow = AttentionRow.omit({ bucket: true, origin: true, collision: true }).extend({
  /** The sender's own view, before the reader finds collisions. */
  bucket: AttentionBucket,
  /** Every file that the session edits, not a sample. */
  editing: z.array(upTo(1000)).max(200),
  /** A teammate may join it. Absent from older senders. */
  open: z.boolean().optional(),
});

/** What a device tells teammates about its sessions. The next one replaces it. */
export const AttentionPresence = z.strictObject({
  v: z.literal(1),
  at: z.string(),
  expiresAt: z.string(),
  person: z.object({ id: filledUpTo(200), name: upTo(200).nullable() }),
  sessions: z.array(PresenceRow).max(1000),
});
export type AttentionPresence = z.infer<typeof AttentionPresence>;
