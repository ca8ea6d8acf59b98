import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { readStoredList, writeStoredList } from "../live/stored-list.ts";

const viewedKey = (sessionId: string) => `quillmere.diff.viewed:${sessionId}`;

/** Holds until the file is edited again. */
export function viewedMark({ path, edits }: Pick<FileSummary, "path" | "edits">): string {
  return `${path}\u0000${edits}`;
}

/** The files of a session that the person has marked as viewed. Anything unreadable marks none. */
export function readViewed(sessionId: string): ReadonlySet<string> {
  return new Set(readStoredList(viewedKey(sessionId)));
}

export function writeViewed(sessionId: string, marks: ReadonlySet<string>): void {
  writeStoredList(viewedKey(sessionId), [...marks]);
}
