/** Told to the window after the person read, archived or deleted something: counts are read anew. */
export const INBOX_SEEN_EVENT = "quillmere:inbox-seen";

export function announceInboxSeen(): void {
  window.dispatchEvent(new Event(INBOX_SEEN_EVENT));
}
