import { browserJournal } from "./browser-journal.ts";

interface Entry {
  key: string;
  /** Null once it is gone. */
  value: string | null;
}

/** Held by every page of the app. */
const PAGE = "quillmere.page";

const journal = browserJournal<Entry>("settings");

/** The browser's local storage for what a person chose. A crash takes nothing of it. */
export const keptStorage = {
  getItem: (key: string) => localStorage.getItem(key),
  setItem(key: string, value: string): void {
    localStorage.setItem(key, value);
    note(key, value);
  },
  removeItem(key: string): void {
    localStorage.removeItem(key);
    note(key, null);
  },
};

function note(key: string, value: string | null): void {
  journal.note({ key, value }).catch(() => {
    // The browser writes the first copy by and by.
  });
}

/**
 * Brings back what a crash of the browser took. There was none while another window is open, or when this one
 * only loads its page again.
 */
export async function restoreStorage(): Promise<void> {
  const isLoadedAgain = sessionStorage.getItem(PAGE) !== null;
  sessionStorage.setItem(PAGE, "loaded");
  if (!(await isFirstPage()) || isLoadedAgain) return;
  for (const { key, value } of await journal.entries()) {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
}

async function isFirstPage(): Promise<boolean> {
  const { locks } = navigator;
  const isFirst = await locks.request(PAGE, { ifAvailable: true }, (lock) => lock !== null);
  void locks.request(PAGE, { mode: "shared" }, () => new Promise(() => {}));
  return isFirst;
}
