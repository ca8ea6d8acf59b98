import { z } from "zod";
import { WendrelTurnRecord } from "../assistant.ts";
import { PatchHunk } from "../file-changes.ts";
import { SHA256 } from "../ids.ts";
import { MentionRef } from "./envelope.ts";
import { filled, inSession } from "./fields.ts";

const truncated = z.boolean().optional();

/** What a message holds besides its text. `toolUseId` joins a call, its result and a restore. */
export const SessionContentBlock = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("tool_use"),
    toolUseId: filled,
    name: filled,
    input: z.unknown().optional(),
    truncated,
  }),
  z.object({
    kind: z.literal("tool_result"),
    toolUseId: filled,
    isError: z.boolean(),
    content: z.string(),
    truncated,
    /** The harness's own patch of a file edit. */
    patch: z.array(PatchHunk).optional(),
    /** The harness said that the call made a new file. */
    created: z.literal(true).optional(),
    /** The plan that a call asked a yes for without telling it. */
    plan: filled.optional(),
  }),
  z.object({ kind: z.literal("thinking"), text: z.string(), truncated }),
]);
export type SessionContentBlock = z.infer<typeof SessionContentBlock>;

/**
 * A file that a message cites. With `sha256` it grants readers the stored bytes, so only the
 * store writes this record; a marker in the text grants nothing.
 */
export const MessageAttachment = z.object({
  kind: z.enum(["image", "pdf", "file"]),
  name: filled,
  sha256: z.string().regex(SHA256).optional(),
});
export type MessageAttachment = z.infer<typeof MessageAttachment>;

/** An agent wrote the message for the event's actor. Readers get a view, never this `sessionId`. */
export const MessageSentBy = z.object({
  kind: z.literal("agent"),
  sessionId: z.guid().optional(),
  agent: filled.optional(),
});
export type MessageSentBy = z.infer<typeof MessageSentBy>;

export const MessagePostedPayload = z.object({
  ...inSession,
  /** The message's own key: deliveries and repeats name it. */
  messageId: filled,
  text: z.string(),
  role: z.enum(["user", "assistant"]).optional(),
  blocks: z.array(SessionContentBlock).optional(),
  mentions: z.array(MentionRef).optional(),
  agent: z.string().optional(),
  /** "chat": a person wrote it here. "transcript": captured from the agent's own file. */
  origin: z.enum(["chat", "transcript"]).optional(),
  /** "room": for the people watching, never handed to the agent. */
  target: z.enum(["agent", "room"]).optional(),
  /** The event of the request that runs again. */
  rerunOf: filled.optional(),
  answersRequestId: z.string().min(1).max(200).optional(),
  wendrel: WendrelTurnRecord.optional(),
  attachments: z.array(MessageAttachment).optional(),
  sentBy: MessageSentBy.optional(),
});
export type MessagePostedPayload = z.infer<typeof MessagePostedPayload>;

/** The whole input of a call that capture had clipped. Readers prefer it over the clipped block. */
export const ToolInputRestoredPayload = z.object({
  ...inSession,
  toolUseId: filled,
  name: filled,
  /** The message event that carries the clipped block. */
  restores: filled,
  input: z.unknown(),
  source: z.enum(["archive", "transcript", "git"]),
  commit: z
    .string()
    .regex(/^[0-9a-f]{40}$/)
    .optional(),
});
export type ToolInputRestoredPayload = z.infer<typeof ToolInputRestoredPayload>;
