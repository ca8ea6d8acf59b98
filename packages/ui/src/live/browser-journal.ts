/**
 * What the browser takes into its local storage it holds in memory, for up to a minute. A second copy here is
 * on the disk at once, and outlives a crash of the browser and a power cut.
 */
export interface BrowserJournal<Entry extends { key: string }> {
  /** Fails where the browser keeps no databases, like the others. */
  entries(): Promise<Entry[]>;
  note(entry: Entry): Promise<void>;
  forget(key: string): Promise<void>;
}

const STORES = ["drafts", "settings"] as const;

let database: Promise<IDBDatabase> | undefined;

export function browserJournal<Entry extends { key: string }>(
  name: (typeof STORES)[number],
): BrowserJournal<Entry> {
  const openForWriting = async () =>
    (await openDatabase())
      .transaction(name, "readwrite", { durability: "strict" })
      .objectStore(name);
  return {
    entries: async () =>
      answerOf<Entry[]>((await openDatabase()).transaction(name).objectStore(name).getAll()),
    note: async (entry) => void (await answerOf((await openForWriting()).put(entry))),
    forget: async (key) => void (await answerOf((await openForWriting()).delete(key))),
  };
}

function openDatabase(): Promise<IDBDatabase> {
  database ??= (async () => {
    const opening = indexedDB.open("quillmere.drafts", 2);
    opening.onupgradeneeded = () => {
      const { result } = opening;
      for (const name of STORES) {
        if (result.objectStoreNames.contains(name)) continue;
        result.createObjectStore(name, { keyPath: "key" });
      }
    };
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
