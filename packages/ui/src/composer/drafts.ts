import { browserJournal } from "../live/browser-journal.ts";

/** Half-written texts, one for each place. They never leave the device. */

const PREFIX = "quillmere.composer.draft.";
const KEPT_MS = 14 * 24 * 3_600_000;

interface Draft {
  text: string;
  at: number;
}

const journal = browserJournal<Draft & { key: string }>("drafts");

/** "" when there is none, or when it is old. */
export function readDraft(key: string, now: number): string {
  const draft = storedDraft(key);
  if (!draft) return "";
  if (now - draft.at <= KEPT_MS) return draft.text;
  store(key, { text: "", at: now });
  return "";
}

/** The keys of all drafts that begin like this. */
export function draftKeys(start: string): string[] {
  try {
    return Object.keys(localStorage)
      .filter((key) => key.startsWith(PREFIX + start))
      .map((key) => key.slice(PREFIX.length));
  } catch {
    return [];
  }
}

/** A text of white space alone is no draft. */
export function writeDraft(key: string, text: string, now: number): void {
  const draft = { text: text.trim() === "" ? "" : text, at: now };
  store(key, draft);
  journal.note({ key, ...draft }).catch(() => {
    // The browser writes the first copy by and by.
  });
}

/** Brings back what a crash of the browser took. */
export async function restoreDrafts(now: () => number = Date.now): Promise<void> {
  for (const { key, text, at } of await journal.entries()) {
    if (now() - at > KEPT_MS) await journal.forget(key);
    else if (at > (storedDraft(key)?.at ?? 0)) store(key, { text, at });
  }
}

/** Hears the text that another window has sent or given up. Answers what ends that. */
export function onDraftGone(key: string, listener: (text: string) => void): () => void {
  const hear = (change: StorageEvent) => {
    if (change.key !== PREFIX + key || change.newValue !== null) return;
    const gone = draftIn(change.oldValue);
    if (gone) listener(gone.text);
  };
  window.addEventListener("storage", hear);
  return () => window.removeEventListener("storage", hear);
}

function storedDraft(key: string): Draft | undefined {
  try {
    return draftIn(localStorage.getItem(PREFIX + key));
  } catch {
    // A store that is missing has no drafts.
    return undefined;
  }
}

function draftIn(stored: string | null): Draft | undefined {
  try {
    const draft: unknown = JSON.parse(stored ?? "null");
    if (typeof draft !== "object" || draft === null) return undefined;
    if (!("text" in draft && typeof draft.text === "string")) return undefined;
    if (!("at" in draft && typeof draft.at === "number")) return undefined;
    return { text: draft.text, at: draft.at };
  } catch {
    // A broken one is none.
    return undefined;
  }
}

function store(key: string, draft: Draft): void {
  try {
    if (draft.text === "") localStorage.removeItem(PREFIX + key);
    else localStorage.setItem(PREFIX + key, JSON.stringify(draft));
  } catch {
    // The text holds while it is on show.
  }
}

/** What was written while the message was on its way stays. */
export function withoutSent(now: string, sent: string): string {
  return now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
}
