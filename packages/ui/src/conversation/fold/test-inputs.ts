import type { ConversationInput, MessageInput, RunEventType } from "./input.ts";

/** Inputs for tests. The n-th thing that happened has the n-th id and minute. */
export const idAt = (place: number) => `01${String(place).padStart(24, "0")}`;
const timeAt = (place: number) => new Date(Date.UTC(2026, 0, 1, 0, place)).toISOString();

const base = (place: number) => ({ id: idAt(place), at: timeAt(place) });

/** What the agent says and does. */
export const agentSays = (
  place: number,
  text: string,
  ...blocks: MessageInput["blocks"]
): MessageInput => ({
  ...base(place),
  kind: "message",
  role: "assistant",
  origin: "transcript",
  text,
  blocks,
  agent: "claude-code",
  actorPrincipalId: "ada",
});

/** What a person writes into the session. */
export const personSays = (place: number, text: string, more: Partial<MessageInput> = {}) => ({
  ...base(place),
  kind: "message" as const,
  role: "user" as const,
  origin: "chat" as const,
  text,
  blocks: [],
  actorPrincipalId: "ada",
  messageId: `m${place}`,
  ...more,
});

export const call = (toolUseId: string, name = "Read", input: unknown = {}) => ({
  kind: "tool_use" as const,
  toolUseId,
  name,
  input,
});

export const result = (toolUseId: string, content = "done", isError = false) => ({
  kind: "tool_result" as const,
  toolUseId,
  content,
  isError,
});

export const runEvent = (
  place: number,
  type: RunEventType,
  payload: Record<string, unknown> = {},
): ConversationInput => ({ ...base(place), kind: "run", type, payload, actorPrincipalId: "ada" });

export const ended = (place: number, reason: string | null = "exit"): ConversationInput => ({
  kind: "ended",
  id: `~ended:${timeAt(place)}`,
  at: timeAt(place),
  reason,
});
