/** The parts of a session's page. */
export const SESSION_PAGE_VIEWS = ["conversation", "changes", "outcome"] as const;
export type SessionPageView = (typeof SESSION_PAGE_VIEWS)[number];

export const VIEW_LABELS: Record<SessionPageView, string> = {
  conversation: "Conversation",
  changes: "Changes",
  outcome: "Outcome",
};

export type StreamState = "connecting" | "reconnecting" | "streaming" | "replay";

export const STREAM_LABELS: Record<StreamState, string> = {
  connecting: "Connecting…",
  reconnecting: "Reconnecting…",
  streaming: "Streaming",
  replay: "Replay",
};
