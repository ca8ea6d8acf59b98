import { z } from "zod";
import type { AgentSentBy } from "../delivery.ts";
import type { MentionRef } from "../events/envelope.ts";
import type { SessionContentBlock } from "../events/messages.ts";
import type { SteeringBoundary } from "../events/steering.ts";
import { mutation, NoInput, query, SessionInput, typedText } from "./procedure.ts";
import type { SessionReach } from "./session-records.ts";

export interface TailMessage {
  eventId: string;
  occurredAt: string;
  role: "user" | "assistant";
  /** May be empty: then the message only carries blocks. */
  text: string;
  /** Tool calls and their results; reasoning is left out. */
  blocks?: SessionContentBlock[];
  origin?: "chat" | "transcript";
  target?: "agent" | "room";
  agent?: string;
  actorPrincipalId: string | null;
  mentions?: MentionRef[];
  sentBy?: AgentSentBy;
  /** Delivery receipts name the message by it. */
  messageId: string;
}

export interface TailDelivery {
  eventId: string;
  occurredAt: string;
  messageId: string;
  via: SteeringBoundary;
}

export interface TailInterrupt {
  eventId: string;
  occurredAt: string;
  actorPrincipalId: string | null;
  turnRequestEventId?: string;
}

export interface TailRunEvent {
  eventId: string;
  occurredAt: string;
  /** The full type, as "quillmere.session.run_started". */
  type: string;
  actorPrincipalId: string | null;
  payload: Record<string, unknown>;
}

/** What happened in a session after a cursor. */
export interface TailAnswer {
  messages: TailMessage[];
  deliveries: TailDelivery[];
  interrupts: TailInterrupt[];
  runEvents: TailRunEvent[];
  /** Set only while the session is ended now. */
  ended: { occurredAt: string; reason: string | null } | null;
  /** The place after this answer; null leaves the caller's as it is. */
  cursor: string | null;
  reach: { live: boolean; deliversAt?: "step" | "turn" };
}

export interface TailPageAnswer extends TailAnswer {
  /** The page before this one; null at the session's beginning. */
  olderCursor: string | null;
  /** This page does not continue from the cursor that was asked for. */
  reset: boolean;
}

export interface SessionHead {
  sessionId: string;
  entityId: string | null;
  agent: string | null;
  cwd: string | null;
  /** Other checkouts of its repository that it worked in. */
  otherFolders?: string[];
  /** The newest title as it was captured; "" when there is none. */
  title: string;
  /** The name that a person gave. */
  name?: string;
  /** The display name of the person who started it. */
  startedBy: string | null;
  /** Native: a run that Quillmere started and can stop. */
  kind: "native" | "captured";
  reach: SessionReach;
  /** Another workspace of its person sent the run that it began with, and steers it. */
  isCopy?: true;
  /** The machine on which a message would start the agent again. */
  wakeOn?: string;
  /** The caller reads it and writes notes in its room. They may not steer its agent. */
  isReader?: true;
}

export const PostMessageInput = SessionInput.extend({
  text: typedText(64_000, "The message"),
  target: z.enum(["agent", "room"]).default("agent"),
  /** Whom the person was shown before they cleared the agent's context for all. */
  presentAtConfirm: z.array(z.string().max(200)).max(100).optional(),
});

const InterruptInput = SessionInput.extend({
  confirmed: z.boolean().optional(),
  turnRequestEventId: z.string().min(1).optional(),
});

/** Somebody else asked for the turn in flight: the person is asked before it stops. */
export interface InterruptConfirmation {
  needsConfirmation: { prompt: string; turnRequestEventId: string };
}

const Cursor = z.string().nullish();

export const terminalProcedures = {
  "terminal.interrupt": mutation(InterruptInput).answers<InterruptConfirmation | null>(),
  "terminal.me": query(NoInput).answers<{ id: string; name: string | null }>(),
  "terminal.names": query(z.object({ ids: z.array(z.string()) })).answers<Record<string, string>>(),
  "terminal.page": query(
    /** `around`: the id of an event, however old. A page without it: the session has none such. */
    SessionInput.extend({ since: Cursor, before: Cursor, around: z.string().optional() }),
  ).answers<TailPageAnswer>(),
  "terminal.postMessage": mutation(PostMessageInput).answers<{ messageId: string }>(),
  "terminal.resolveSession": query(
    z.object({ idOrPrefix: z.string().trim().min(1).max(128) }),
  ).answers<SessionHead>(),
  "terminal.state": query(SessionInput).answers<TailAnswer>(),
  "terminal.tail": query(SessionInput.extend({ since: Cursor })).answers<TailAnswer>(),
};
