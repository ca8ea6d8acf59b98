import { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import { z } from "zod";

/** What a hook tells the daemon: the agent's event, less the inputs and answers of tools. */
export const HookPost = z.object({
  harness: z.literal("claude-code"),
  /** The agent's process. */
  pid: z.int().positive().optional(),
  event: z.object({
    session_id: z.string().min(1),
    cwd: z.string().min(1),
    hook_event_name: z.string().min(1),
    notification_type: z.string().optional(),
    /** How a session started: "resume" is one that goes on. */
    source: z.string().optional(),
    /** How much goes on in the background when the agent hands the turn back. */
    background: z.int().min(0).max(100).optional(),
  }),
});
export type HookPost = z.infer<typeof HookPost>;

/** The messages that a hook printed to its agent. */
export const HandedPost = z.object({
  sessionId: z.guid(),
  messageIds: z.array(z.string().min(1)).min(1).max(200),
  via: SteeringBoundary,
  harness: z.string().min(1).max(40),
});
export type HandedPost = z.infer<typeof HandedPost>;

/** What the hook does next. */
export interface HookAnswer {
  /** The hook prints it for the agent; nothing if it is null. */
  print: unknown;
  /** To be posted once the text is printed. */
  handed: HandedPost | null;
}
