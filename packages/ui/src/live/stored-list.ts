import { readStored, writeStored } from "./use-stored-choice.ts";

/** The texts that the window keeps under a key. What cannot be read counts as none. */
export function readStoredList(key: string): string[] {
  try {
    const list: unknown = JSON.parse(readStored(key) ?? "[]");
    return Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [];
  } catch {
    return [];
  }
}

export function writeStoredList(key: string, list: readonly string[]): void {
  writeStored(key, JSON.stringify(list));
}
