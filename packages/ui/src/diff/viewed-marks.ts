import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { readStored, writeStored } from "../live/use-stored-choice.ts";

const viewedKey = (sessionId: string) => `quillmere.diff.viewed:${sessionId}`;

/** Holds until the file is edited again. */
export function viewedMark({ path, edits }: Pick<FileSummary, "path" | "edits">): string {
  return `${path}\u0000${edits}`;
}

/** The files of a session that the person has marked as viewed. Anything unreadable marks none. */
export function readViewed(sessionId: string): ReadonlySet<string> {
  try {
    const marks: unknown = JSON.parse(readStored(viewedKey(sessionId)) ?? "[]");
    return new Set(Array.isArray(marks) ? marks.filter((mark) => typeof mark === "string") : []);
  } catch {
    return new Set();
  }
}

export function writeViewed(sessionId: string, marks: ReadonlySet<string>): void {
  writeStored(viewedKey(sessionId), JSON.stringify([...marks]));
}
