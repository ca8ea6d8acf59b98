import { z } from "zod";
import { IsoDateTime } from "./envelope.ts";
import { count, filled, inSession, trimmed } from "./fields.ts";

/**
 * Where a subagent's session came from. `sessionId` spawned it; `rootSessionId` is the top of the
 * tree, so that who may read it is known without a walk.
 */
export const SessionLineage = z.object({
  sessionId: z.guid(),
  rootSessionId: z.guid(),
  /** The spawner's tool call: a view draws the subagent under it. */
  spawnToolUseId: filled,
  agentType: filled,
  description: z.string().optional(),
  harnessAgentId: filled,
});
export type SessionLineage = z.infer<typeof SessionLineage>;

export const SessionCreatedPayload = z.object({
  ...inSession,
  title: filled,
  goal: z.string().optional(),
  agent: z.string().optional(),
  cwd: z.string().optional(),
  parent: SessionLineage.optional(),
  /** It began with a run that another workspace sent: only that one can steer it. */
  isCopy: z.literal(true).optional(),
});
export type SessionCreatedPayload = z.infer<typeof SessionCreatedPayload>;

/** `observed` is there exactly when the session did not report its own end. */
export const SessionEndedPayload = z.object({
  ...inSession,
  reason: filled.optional(),
  observed: z.object({ lastHeardAt: IsoDateTime, by: z.enum(["tailer", "sweep"]) }).optional(),
});
export type SessionEndedPayload = z.infer<typeof SessionEndedPayload>;

export const SessionTitledPayload = z.object({ ...inSession, title: filled });
export type SessionTitledPayload = z.infer<typeof SessionTitledPayload>;

/** The repository identity that capture read from the working folder's origin. */
export const SessionRepositoryObservedPayload = z.object({
  ...inSession,
  repository: z.string().min(1).max(300),
});
export type SessionRepositoryObservedPayload = z.infer<typeof SessionRepositoryObservedPayload>;

/** The name that a person gave; null takes it back. */
export const SessionNamedPayload = z.object({ ...inSession, name: trimmed(1, 120).nullable() });
export type SessionNamedPayload = z.infer<typeof SessionNamedPayload>;

/** Without `atEventId` the whole session was replayed into the new one. */
export const SessionForkedPayload = z
  .object({
    fromSessionId: z.guid(),
    intoSessionId: z.guid(),
    workspaceId: z.guid(),
    atEventId: filled.optional(),
    messageCount: count.optional(),
  })
  .refine((fork) => fork.fromSessionId !== fork.intoSessionId, {
    error: "a session cannot be forked into itself",
  });
export type SessionForkedPayload = z.infer<typeof SessionForkedPayload>;

/** `turnRequestedBy` is there only when somebody else had asked for the turn that was stopped. */
export const SessionInterruptedPayload = z.object({
  ...inSession,
  reason: z.string().optional(),
  turnRequestEventId: filled.optional(),
  turnRequestedBy: z.guid().optional(),
});
export type SessionInterruptedPayload = z.infer<typeof SessionInterruptedPayload>;
