import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { PAGE } from "./diff-pages.ts";

const HEADER = 36;
const LINE = 19;
/** Lines around the changed ones, and the headers between them. */
const AROUND = 8;

/** What a file will take on the page, in px, without making its diffs. */
export function likelyHeight({ added, removed, edits }: FileSummary, isOpen: boolean): number {
  return HEADER + (isOpen ? Math.min(added + removed + AROUND * edits, PAGE) * LINE : 0);
}
