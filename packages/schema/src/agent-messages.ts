import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";
import { TeamMapPath, TeamPersonRef } from "./team-map.ts";

export const AGENT_MESSAGE_MAX_TEXT = 4000;

/** Everything but tab and line feed: the text is pasted into terminals and must not drive them. */
const CONTROL = /(?![\t\n])\p{Cc}/u;

export function isAgentMessageText(text: string): boolean {
  return text.length <= AGENT_MESSAGE_MAX_TEXT && text.trim() !== "" && !CONTROL.test(text);
}

export const AgentMessageText = z.string().refine(isAgentMessageText, {
  error: `must be 1 to ${AGENT_MESSAGE_MAX_TEXT} printable characters`,
});
export type AgentMessageText = z.infer<typeof AgentMessageText>;

export const AgentHarness = z.string().regex(/^[a-z][a-z0-9-]{0,39}$/, "not a harness name");
export type AgentHarness = z.infer<typeof AgentHarness>;

/** An agent session's id on its own machine. */
export const AgentSessionRef = z
  .string()
  .regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,199}$/, "not a session id");
export type AgentSessionRef = z.infer<typeof AgentSessionRef>;

/** The receiver looks for the person in its own team roster. */
export const AgentMessageSender = z.strictObject({
  person: TeamPersonRef,
  device: z.guid(),
  harness: AgentHarness,
  session: AgentSessionRef,
});
export type AgentMessageSender = z.infer<typeof AgentMessageSender>;

/** A note from one person's agent to a teammate's. */
export const AgentMessage = z.strictObject({
  v: z.literal(1),
  id: z.guid(),
  team: z.string().min(1).max(200),
  from: AgentMessageSender,
  /** Without `session`, for their next agent that reaches a safe point. */
  to: z.strictObject({
    person: z.string().min(1).max(200),
    session: AgentSessionRef.optional(),
  }),
  text: AgentMessageText,
  replyTo: z.guid().optional(),
  /** The files that the sender asked about. */
  about: z
    .strictObject({
      repo: z.string().min(1).max(200).optional(),
      files: z.array(TeamMapPath).max(20),
    })
    .optional(),
  sentAt: IsoDateTime,
});
export type AgentMessage = z.infer<typeof AgentMessage>;

/** "refused" never says why: a block and a failed check read alike. */
export const AgentMessageStatus = z.enum(["held", "queued", "delivered", "refused"]);
export type AgentMessageStatus = z.infer<typeof AgentMessageStatus>;

export const AgentMessageReceipt = z.strictObject({
  v: z.literal(1),
  messageId: z.guid(),
  status: AgentMessageStatus,
  at: IsoDateTime,
});
export type AgentMessageReceipt = z.infer<typeof AgentMessageReceipt>;
