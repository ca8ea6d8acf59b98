import { readStoredList, writeStoredList } from "@quillmere/ui/live/stored-list.ts";

const KEY = "quillmere.desktop.notifications.muted.v1";
const MAX_MUTED = 500;

/** Whether the person wants no notifications of a session. */
export const isSessionMuted = (sessionId: string) => readStoredList(KEY).includes(sessionId);

/** Keeps the newest ones, and answers what holds now. */
export function setSessionMuted(sessionId: string, muted: boolean): boolean {
  const others = readStoredList(KEY).filter((id) => id !== sessionId);
  writeStoredList(KEY, (muted ? [...others, sessionId] : others).slice(-MAX_MUTED));
  return muted;
}
