import { newestFirst } from "./session-order.ts";
import { movedAt, type SidebarSession } from "./sidebar-session.ts";

/** What a person asks of the reader, out of the Inbox. */
export interface AskEntry {
  kind: "ask";
  /** The inbox row's. */
  key: string;
  /** "Priya Nair mentioned you" */
  who: string;
  /** The title of what it is about; "" when nothing is named. */
  on: string;
  text?: string;
  at: string;
  target?: { kind: "session"; id: string } | { kind: "issue"; entityId: string };
}

/** The reader's own sessions that wait for them, the newest first. */
export function needsYouSessions(sessions: readonly SidebarSession[]): SidebarSession[] {
  return newestFirst(
    sessions.filter(({ mine, needsInput }) => mine && needsInput),
    movedAt,
  );
}

export type NeedsYouEntry = AskEntry | { kind: "session"; session: SidebarSession; at: string };

/** Everything that waits for the reader, the newest first. */
export function needsYouEntries(
  sessions: readonly SidebarSession[],
  asks: readonly AskEntry[],
): NeedsYouEntry[] {
  const waiting = needsYouSessions(sessions).map((session) => ({
    kind: "session" as const,
    session,
    at: movedAt(session),
  }));
  return newestFirst<NeedsYouEntry>([...waiting, ...asks], ({ at }) => at);
}
