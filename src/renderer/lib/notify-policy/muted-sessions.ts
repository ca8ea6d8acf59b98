import { type KeyStore, readStoredJson, writeStoredJson } from "@quillmere/ui/live/stored-json.ts";

const STORAGE_KEY = "quillmere.desktop.notifications.muted.v1";
const MAX_MUTED = 500;

/** The sessions that tell nothing, by id, the one muted last at the end. */
export function loadMutedSessions(storage: KeyStore): ReadonlySet<string> {
  const stored = readStoredJson(storage, STORAGE_KEY);
  return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : []);
}

export function setSessionMuted(storage: KeyStore, sessionId: string, isMuted: boolean): void {
  const others = [...loadMutedSessions(storage)].filter((id) => id !== sessionId);
  const muted = isMuted ? [...others, sessionId] : others;
  writeStoredJson(storage, STORAGE_KEY, muted.slice(-MAX_MUTED));
}
