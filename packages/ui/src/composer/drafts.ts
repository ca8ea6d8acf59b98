/** Half-written texts, one for each place. They never leave the device. */

const PREFIX = "quillmere.composer.draft.";
const KEPT_MS = 14 * 24 * 3_600_000;

/** "" when there is none, or when it is old. */
export function readDraft(key: string, now: number): string {
  try {
    const draft: unknown = JSON.parse(localStorage.getItem(PREFIX + key) ?? "null");
    if (typeof draft !== "object" || draft === null) return "";
    if (!("text" in draft && typeof draft.text === "string")) return "";
    if (!("at" in draft && typeof draft.at === "number")) return "";
    if (now - draft.at <= KEPT_MS) return draft.text;
    localStorage.removeItem(PREFIX + key);
  } catch {
    // A store that is missing or broken has no drafts.
  }
  return "";
}

/** A text of white space alone is no draft. */
export function writeDraft(key: string, text: string, now: number): void {
  try {
    if (text.trim() === "") localStorage.removeItem(PREFIX + key);
    else localStorage.setItem(PREFIX + key, JSON.stringify({ text, at: now }));
  } catch {
    // The text holds until the window goes.
  }
}

/** What was written while the message was on its way stays. */
export function withoutSent(now: string, sent: string): string {
  return now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
}
