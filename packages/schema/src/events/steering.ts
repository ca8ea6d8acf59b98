import { z } from "zod";
import { filled, inSession } from "./fields.ts";

/** The slash commands that change a session for everyone in it. */
export const SessionCommandName = z.enum(["model", "clear"]);
export type SessionCommandName = z.infer<typeof SessionCommandName>;

const modelMissing = "/model needs the model it switches to";

export const SessionCommandPayload = z
  .object({
    ...inSession,
    commandId: filled,
    command: SessionCommandName,
    model: z.string().min(1, modelMissing).optional(),
    /** Who else was present when the person confirmed a "clear". */
    presentAtConfirm: z.array(z.string()).optional(),
  })
  .refine(({ command, model }) => command !== "model" || model, { error: modelMissing });
export type SessionCommandPayload = z.infer<typeof SessionCommandPayload>;

/**
 * Where a queued message reaches an agent: its turn ended, the local person prompted it, a
 * terminal wrapper typed it in, or a tool call of its turn came back.
 */
export const SteeringBoundary = z.enum(["stop", "prompt", "idle", "step"]);
export type SteeringBoundary = z.infer<typeof SteeringBoundary>;

/** Consent to be steered. The latest of this and a revocation holds. */
export const SteeringEnabledPayload = z.object({
  ...inSession,
  harness: filled,
  via: z.array(SteeringBoundary).min(1),
});
export type SteeringEnabledPayload = z.infer<typeof SteeringEnabledPayload>;

export const SteeringRevocationCause = z.enum(["disabled"]);
export type SteeringRevocationCause = z.infer<typeof SteeringRevocationCause>;

export const SteeringRevokedPayload = z.object({
  ...inSession,
  cause: SteeringRevocationCause,
  repo: z.string().min(1).max(1000).optional(),
});
export type SteeringRevokedPayload = z.infer<typeof SteeringRevokedPayload>;

/** A receipt for a message. The sender stays its author; the actor is whose agent took it. */
export const MessageDeliveredPayload = z.object({
  ...inSession,
  messageId: filled,
  messageEventId: filled,
  senderPrincipalId: z.guid().nullable(),
  via: SteeringBoundary,
  harness: filled,
});
export type MessageDeliveredPayload = z.infer<typeof MessageDeliveredPayload>;

/** `terminalId` is one wrapper process, from its attaching to its detaching. */
export const TerminalAttachedPayload = z.object({
  ...inSession,
  harness: filled,
  terminalId: z.guid(),
});
export type TerminalAttachedPayload = z.infer<typeof TerminalAttachedPayload>;

/** "moved": the agent's own session id is known now, and the wrapper follows that session. */
export const TerminalDetachedPayload = z.object({
  ...inSession,
  terminalId: z.guid(),
  reason: z.enum(["exit", "moved"]),
  continuedAs: z.guid().optional(),
});
export type TerminalDetachedPayload = z.infer<typeof TerminalDetachedPayload>;
