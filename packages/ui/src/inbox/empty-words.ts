import type { InboxBox } from "@quillmere/schema/inbox.ts";

/** What a box without rows says. */
export type EmptyWords = Record<InboxBox, { title: string; body: string }>;

export const INBOX_EMPTY: EmptyWords = {
  inbox: {
    title: "You’re all caught up",
    body: "Issues assigned to you, mentions, forwards, messages in your sessions, and sessions that finish while you are away land here.",
  },
  unread: {
    title: "Nothing unread",
    body: "What you have not opened yet waits here. What agents did around the workspace never counts.",
  },
  flagged: {
    title: "Nothing flagged",
    body: "Flag a row (S, or right-click it) to keep it here until you are done with it.",
  },
  archived: {
    title: "Nothing archived",
    body: "Archive a row (E) to take it out of your inbox without deleting it.",
  },
  deleted: {
    title: "Nothing recently deleted",
    body: "Deleted rows stay here for thirty days, then they are gone.",
  },
};

/** The box has rows, but the chosen filter none. */
export const EMPTY_FILTER = { title: "Nothing of this kind." };
