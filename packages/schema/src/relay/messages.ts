import { z } from "zod";
import { ActivityAppend, ActivityDraft, AgentActivityStatus } from "../activity.ts";
import { AgentMessage, AgentMessageReceipt } from "../agent-messages.ts";
import { AttentionPresence } from "../attention.ts";
import { EventEnvelope, IsoDateTime } from "../events/envelope.ts";
import { count, filled, positive, trimmed } from "../events/fields.ts";
import { SHA256 } from "../ids.ts";
import { ExpertiseProfile, LiveActivity } from "../team-map.ts";

const requestId = z.guid();
const at = IsoDateTime;
const inSession = { sessionId: z.guid() };

const lookups = [
  z.object({
    type: z.literal("lookup.request"),
    requestId,
    query: z.string().min(1).max(4000),
    repo: filled.optional(),
  }),
  z.object({
    type: z.literal("lookup.response"),
    requestId,
    events: z.array(EventEnvelope).max(20),
  }),
  z.object({ type: z.literal("denied"), requestId }),
  z.object({ type: z.literal("event"), event: EventEnvelope }),
] as const;

const news = [
  z.strictObject({ type: z.literal("team.profile"), profile: ExpertiseProfile }),
  z.strictObject({ type: z.literal("team.activity"), activity: LiveActivity }),
  z.strictObject({ type: z.literal("team.attention"), presence: AttentionPresence }),
  z.strictObject({ type: z.literal("agent.message"), message: AgentMessage }),
  z.strictObject({ type: z.literal("agent.receipt"), receipt: AgentMessageReceipt }),
] as const;

const keyId = z.string().regex(/^[A-Za-z0-9._-]{1,64}$/);

const shares = [
  /** There is something new to read in git. */
  z.strictObject({
    type: z.literal("share.nudge"),
    what: z.enum(["issues", "trackers"]),
    repo: z.string().regex(/^[0-9a-f]{32}$/),
    at,
  }),
  z.strictObject({ type: z.literal("share.key.request"), requestId, keyId, at }),
  z.strictObject({
    type: z.literal("share.key.grant"),
    /** Null when nobody asked. */
    requestId: requestId.nullable(),
    keyId,
    key: z.string().regex(/^[A-Za-z0-9_-]{43}$/),
    at,
  }),
] as const;

const someEvents = z.array(EventEnvelope).min(1).max(50);

/** A teammate follows a session that runs here, and may steer it. */
const joins = [
  z.strictObject({ type: z.literal("session.join"), requestId, ...inSession }),
  z.strictObject({
    type: z.literal("session.joined"),
    requestId,
    ...inSession,
    outcome: z.discriminatedUnion("granted", [
      z.strictObject({
        granted: z.literal(true),
        steer: z.boolean(),
        title: z.string().max(200).optional(),
      }),
      z.strictObject({ granted: z.literal(false), reason: z.enum(["denied", "not_live"]) }),
    ]),
  }),
  z.strictObject({
    type: z.literal("session.frame"),
    ...inSession,
    seq: count,
    events: someEvents,
  }),
  z.strictObject({
    type: z.literal("session.activity"),
    ...inSession,
    status: AgentActivityStatus.nullable(),
    draft: ActivityDraft.nullable().optional(),
    append: ActivityAppend.optional(),
  }),
  z.strictObject({
    type: z.literal("session.steer"),
    ...inSession,
    messageId: z.guid(),
    text: trimmed(1, 16_000),
  }),
  z.strictObject({
    type: z.literal("session.leave"),
    ...inSession,
    reason: z.enum(["left", "revoked", "ended", "removed"]),
  }),
  z.strictObject({
    type: z.literal("session.invite"),
    inviteId: z.guid(),
    ...inSession,
    title: trimmed(1, 200).optional(),
    harness: trimmed(1, 40).optional(),
    live: z.boolean(),
    at,
  }),
] as const;

const inHandoff = { handoffId: z.guid(), ...inSession };
const branch = z.string().min(1).max(255);

/** A session moves to another device: offer, answer, transfer, its chunks by `seq`, done. */
const handoffs = [
  z.strictObject({
    type: z.literal("session.handoff.offer"),
    ...inHandoff,
    title: z.string().max(200).optional(),
    repo: z.string().min(1).max(300).optional(),
    branch,
    harness: z.string().min(1).max(64),
  }),
  z.strictObject({
    type: z.literal("session.handoff.answer"),
    ...inHandoff,
    accepted: z.boolean(),
  }),
  z.strictObject({
    type: z.literal("session.handoff.transfer"),
    ...inHandoff,
    chunkCount: positive,
    eventCount: positive,
    digest: z.string().regex(SHA256),
    branch,
    commit: z.string().regex(/^[0-9a-f]{7,64}$/),
  }),
  z.strictObject({
    type: z.literal("session.handoff.chunk"),
    ...inHandoff,
    seq: count,
    events: someEvents,
  }),
  z.strictObject({
    type: z.literal("session.handoff.done"),
    ...inHandoff,
    outcome: z.discriminatedUnion("ok", [
      z.strictObject({ ok: z.literal(true) }),
      z.strictObject({
        ok: z.literal(false),
        reason: z.enum([
          "incomplete",
          "out_of_order",
          "foreign_event",
          "digest_mismatch",
          "timeout",
        ]),
      }),
    ]),
  }),
] as const;

/** What a sealed body carries between two devices of a team. */
export const RelayMessage = z.discriminatedUnion("type", [
  ...lookups,
  ...news,
  ...shares,
  ...joins,
  ...handoffs,
]);
export type RelayMessage = z.infer<typeof RelayMessage>;
