import type { AgentSentBy } from "@quillmere/schema/delivery.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";

/** One event of a session, as a thread draws it. */
export interface TimelineEvent {
  id: string;
  /** In full: "quillmere.session.message_posted". */
  type: string;
  occurredAt: string;
  actorPrincipalId?: string | null;
  payload: Readonly<Record<string, unknown>>;
}

/** What the row of a message reads. */
export interface MessagePayload {
  text?: string;
  role?: "user" | "assistant";
  /** "chat": a person wrote it here. "transcript": captured from the agent's own file. */
  origin?: "chat" | "transcript";
  target?: "agent" | "room";
  agent?: string;
  blocks?: readonly SessionContentBlock[];
  mentions?: unknown;
  rerunOf?: string;
  sentBy?: AgentSentBy;
}

const PREFIX = "quillmere.session.";

/** What a thread says of an event without a row of its own. */
export function eventLabel(type: string): string {
  if (type === "git.commit.session_linked") return "A commit was linked to this session";
  if (type === "quillmere.session.wendrel_started") return "Started from a Wendrel proposal";
  if (type.startsWith(PREFIX)) return `Session ${spaced(type.slice(PREFIX.length))}`;
  return spaced(type.slice(type.lastIndexOf(".") + 1));
}

const spaced = (name: string) => name.replaceAll("_", " ");
