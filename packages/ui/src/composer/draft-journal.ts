/**
 * A second copy of the drafts. What the browser takes into its local storage it holds in memory, for up
 * to a minute; this copy is on the disk at once and outlives the browser's own crash.
 */

const STORE = "drafts";

export interface JournalEntry {
  key: string;
  /** "" once the draft is gone. */
  text: string;
  at: number;
}

let database: Promise<IDBDatabase> | undefined;

/** Fails where the browser keeps no databases. */
export async function journalledDrafts(): Promise<JournalEntry[]> {
  const store = (await openDatabase()).transaction(STORE).objectStore(STORE);
  return answerOf<JournalEntry[]>(store.getAll());
}

export async function noteDraft(entry: JournalEntry): Promise<void> {
  await answerOf((await openForWriting()).put(entry));
}

export async function forgetDraft(key: string): Promise<void> {
  await answerOf((await openForWriting()).delete(key));
}

const openForWriting = async () =>
  (await openDatabase())
    .transaction(STORE, "readwrite", { durability: "strict" })
    .objectStore(STORE);

function openDatabase(): Promise<IDBDatabase> {
  database ??= (async () => {
    const opening = indexedDB.open("quillmere.drafts", 1);
    opening.onupgradeneeded = () => opening.result.createObjectStore(STORE, { keyPath: "key" });
    return answerOf(opening);
  })();
  return database;
}

function answerOf<Value>(request: IDBRequest<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
