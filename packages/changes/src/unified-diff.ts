import type { PatchHunk } from "@quillmere/schema/file-changes.ts";
import { isConsistent } from "./change-hunks.ts";

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** The hunks of a unified diff of one file; none when they do not hold what their headers say. */
export function parseUnifiedDiff(diff: string): PatchHunk[] | undefined {
  const hunks: PatchHunk[] = [];
  for (const line of diff.split("\n")) {
    const [header, oldStart, oldLines = "1", newStart, newLines = "1"] = HEADER.exec(line) ?? [];
    if (header) {
      hunks.push({
        oldStart: Number(oldStart),
        oldLines: Number(oldLines),
        newStart: Number(newStart),
        newLines: Number(newLines),
        lines: [],
      });
    } else if (/^[ +-]/.test(line)) {
      hunks.at(-1)?.lines.push(line);
    }
  }
  return isConsistent(hunks) ? hunks : undefined;
}
