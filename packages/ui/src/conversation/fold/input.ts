import type { AgentSentBy } from "@quillmere/schema/delivery.ts";
import type { MentionRef } from "@quillmere/schema/events/envelope.ts";
import type { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import type { ToolResultBlock, ToolUseBlock } from "./tool-call.ts";

/** The run events that a conversation folds, without the prefix of their family. */
export const RUN_EVENT_TYPES = [
  "run_requested",
  "run_declined",
  "run_refused",
  "run_notice",
  "run_started",
  "run_ended",
  "run_mode_changed",
  "run_background",
  "stop_requested",
  "command_issued",
  "permission_requested",
  "permission_resolved",
] as const;
export type RunEventType = (typeof RUN_EVENT_TYPES)[number];

interface InputBase {
  /** A log event's ULID, so that the order of ids is that of time. */
  id: string;
  at: string;
}

export interface MessageInput extends InputBase {
  kind: "message";
  role: "user" | "assistant";
  /** May be empty: then the message only carries blocks. */
  text: string;
  blocks: readonly (ToolUseBlock | ToolResultBlock)[];
  /** "chat": a person wrote it here. "transcript": captured from the agent's own file. */
  origin?: "chat" | "transcript";
  /** "room": for the people watching, never handed to the agent. */
  target?: "agent" | "room";
  agent?: string;
  actorPrincipalId: string | null;
  mentions?: readonly MentionRef[];
  /** An agent posted it for the actor. */
  sentBy?: AgentSentBy;
  /** Delivery receipts name the message by it. */
  messageId?: string;
}

export interface RunInput extends InputBase {
  kind: "run";
  type: RunEventType;
  actorPrincipalId: string | null;
  /** Every field is read with care: any version of a machine may have written it. */
  payload: Readonly<Record<string, unknown>>;
}

/** Its id is "~ended:" and its time. */
export interface EndedInput extends InputBase {
  kind: "ended";
  reason: string | null;
}

export interface InterruptedInput extends InputBase {
  kind: "interrupted";
  actorPrincipalId: string | null;
  /** The message whose turn was cut; unknown to an agent's own file. */
  turnRequestEventId?: string;
}

/** One thing that happened in a session. */
export type ConversationInput =
  | MessageInput
  | RunInput
  | EndedInput
  | (InputBase & { kind: "delivered"; messageId: string; via: SteeringBoundary })
  | InterruptedInput;
