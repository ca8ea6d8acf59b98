import { type Fields, fieldsOf } from "./fields.ts";

export type KeyStore = Pick<Storage, "getItem" | "setItem">;

/** What a window keeps under a key; undefined for nothing, and for what cannot be read. */
export function readStoredJson(storage: KeyStore, key: string): unknown {
  try {
    return JSON.parse(storage.getItem(key) ?? "");
  } catch {
    return undefined;
  }
}

/** The fields of the record that a window keeps under a key. */
export function readStoredRecord(storage: KeyStore, key: string): Fields {
  return fieldsOf(readStoredJson(storage, key));
}

/** Writes only what changed. If the storage refuses, the value is lost with the window. */
export function writeStoredJson(storage: KeyStore, key: string, value: unknown): void {
  const text = JSON.stringify(value);
  try {
    if (storage.getItem(key) !== text) storage.setItem(key, text);
  } catch {
    // The window goes on with what it has in memory.
  }
}
