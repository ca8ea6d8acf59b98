import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { PAGE } from "./diff-pages.ts";

const LINE = 19;
/** Lines around the changed ones, and the headers between them. */
const AROUND = 8;

/** What a file's diffs will take on the page, in px, without making them. */
export function likelyHeight({ added, removed, edits }: FileSummary): number {
  return Math.min(added + removed + AROUND * edits, PAGE) * LINE;
}
