import { z } from "zod";
import { UtcDateTime } from "./envelope.ts";
import { filled, inSession } from "./fields.ts";

const HeldBy = z.object({ principalId: z.guid(), deviceId: z.guid() });

/** A session moved to another device, which checks out `commit`; open changes stay behind. */
export const SessionHandedOffPayload = z
  .object({
    ...inSession,
    /** The same as in the relay's hand-off frames. */
    handoffId: z.guid(),
    from: HeldBy,
    to: HeldBy,
    branch: filled,
    commit: z.string().regex(/^[0-9a-f]{7,64}$/),
    harness: filled,
  })
  .refine((handoff) => handoff.from.deviceId !== handoff.to.deviceId, {
    error: "a session cannot be handed to the device that holds it",
  });
export type SessionHandedOffPayload = z.infer<typeof SessionHandedOffPayload>;

/** The store that a session's capture goes to. */
export const CaptureStore = z.enum(["local", "hosted"]);
export type CaptureStore = z.infer<typeof CaptureStore>;

const host = z.string().min(1).max(255);

/** Tells the hosted store that a silent session went to Local, or came back. No content. */
export const CaptureMovedPayload = z.object({ ...inSession, to: CaptureStore, host });
export type CaptureMovedPayload = z.infer<typeof CaptureMovedPayload>;

export const CaptureMovesReport = z.object({
  sessions: z
    .array(z.object({ sessionId: z.guid(), to: CaptureStore, at: UtcDateTime, host }))
    .min(1)
    .max(200),
});
export type CaptureMovesReport = z.infer<typeof CaptureMovesReport>;

/** A Local team, with its name at that time. */
export const LocalWorkspaceRef = z.object({
  orgId: z.string().min(1).max(128),
  name: z.string().min(1).max(200),
});
export type LocalWorkspaceRef = z.infer<typeof LocalWorkspaceRef>;

/** Written to Personal's log when a session's copy lives in a team now; null: it is Personal's. */
export const LocalWorkspaceMovedPayload = z.object({
  ...inSession,
  to: LocalWorkspaceRef.nullable(),
});
export type LocalWorkspaceMovedPayload = z.infer<typeof LocalWorkspaceMovedPayload>;

const heardFrom = z.array(z.guid()).max(500);

/** What a machine says of its sessions: which are alive, and whose process is gone. */
export const SessionsHeartbeatReport = z.object({
  host,
  alive: heardFrom,
  gone: heardFrom,
});
export type SessionsHeartbeatReport = z.infer<typeof SessionsHeartbeatReport>;
