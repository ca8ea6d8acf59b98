import type { ToolCategory } from "@quillmere/changes/tool-category.ts";
import type { MentionRef } from "@quillmere/schema/events/envelope.ts";
import type { PermissionOption } from "@quillmere/schema/events/runs.ts";
import type { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type { MessageInput } from "./input.ts";
import type { PlanStep, Question } from "./plans-and-questions.ts";
import type { ToolResult } from "./tool-call.ts";

/** When and where a message reached the agent. */
export interface Receipt {
  via: SteeringBoundary;
  at: string;
}

/** One tool call. */
export interface ActivityStep {
  /** The call's tool-use id. */
  id: string;
  name: string;
  input: unknown;
  category: ToolCategory;
  status: "pending" | "ok" | "error";
  changes: readonly FileChange[];
  at: string;
  /** The messages that told of the call and of its result. */
  events: readonly string[];
  /** Capture cut the input. */
  truncated?: boolean;
  /** As a person would have typed it. */
  command?: string;
  output?: string;
  result?: ToolResult;
  /** Its result will never come: the conversation has moved on. */
  unrecorded?: boolean;
  /** Nobody has answered whether it, or a call before it, may run, so it has not. */
  unanswered?: boolean;
}

export interface MessageItem extends Omit<MessageInput, "blocks" | "mentions"> {
  mentions: readonly MentionRef[];
  delivered?: Receipt;
}

/** Tool calls that follow each other without a word between them. */
export interface ActivityItem {
  kind: "activity";
  /** The id of its first step. */
  id: string;
  steps: readonly ActivityStep[];
}

export interface PlanItem {
  kind: "plan";
  id: string;
  at: string;
  steps: readonly PlanStep[];
  explanation?: string;
  /** A later plan took its place. */
  superseded: boolean;
}

/** Questions of the agent, or a plan that waits for a yes. */
export interface QuestionItem {
  kind: "question";
  /** The asking call's tool-use id, which is also the id of the request that carries it. */
  id: string;
  at: string;
  mode: "ask" | "plan";
  questions: readonly Question[];
  plan?: string;
  state: "open" | "answered" | "closed";
  /** The request through which it is answered; without one a message answers it. */
  askRequestId?: string;
  answer?: string;
  answeredBy?: string | null;
  answeredAt?: string;
}

export interface PermissionItem {
  kind: "permission";
  id: string;
  at: string;
  requestId: string;
  tool: string;
  title?: string;
  detail?: string;
  harness?: string;
  patterns: readonly string[];
  options: readonly PermissionOption[];
  state: "open" | "answered" | "expired";
  answer?: { optionId: string; label: string; actorPrincipalId: string | null };
}

type NoticeFact =
  | "interrupted"
  | "ended"
  | "run_requested"
  | "run_declined"
  | "run_notice"
  | "run_started"
  | "run_mode_changed"
  | "run_background"
  | "run_ended"
  | "background_stop_requested"
  | "stop_requested"
  | "command_issued";

export interface NoticeItem {
  kind: "notice";
  id: string;
  at: string;
  fact: NoticeFact;
  text: string;
  tone: "neutral" | "wait" | "fail" | "run";
  /** Set when the text goes on from this person's name. */
  actorPrincipalId: string | null;
  /** The machine that a run was sent to. */
  runtimeId?: string;
  /** What a new run was asked to do, and by whom. */
  prompt?: string;
  askedBy?: string | null;
  /** Of a stop: the agent's own file tells of it, too. */
  isConfirmed?: boolean;
}

/** What stands in a thread. An item never goes, moves or changes its kind; a change makes a new record. */
export type ConversationItem =
  MessageItem | ActivityItem | PlanItem | QuestionItem | PermissionItem | NoticeItem;
