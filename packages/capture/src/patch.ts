import { isConsistent } from "@quillmere/changes/change-hunks.ts";
import { parseUnifiedDiff } from "@quillmere/changes/unified-diff.ts";
import type { PatchHunk } from "@quillmere/schema/file-changes.ts";
import { isRecord } from "./harness/json.ts";

/** Hunks as an agent noted them; nothing when they don't agree with their own headers. */
export function hunksOf(value: unknown): PatchHunk[] | undefined {
  if (!Array.isArray(value) || !value.every(isHunk)) return undefined;
  const hunks = value.map(({ oldStart, oldLines, newStart, newLines, lines }) => ({
    oldStart,
    oldLines,
    newStart,
    newLines,
    lines,
  }));
  return isConsistent(hunks) ? hunks : undefined;
}

export function diffHunks(diff: unknown): PatchHunk[] | undefined {
  return typeof diff === "string" ? parseUnifiedDiff(diff) : undefined;
}

function isHunk(value: unknown): value is PatchHunk {
  return (
    isRecord(value) &&
    [value.oldStart, value.oldLines, value.newStart, value.newLines].every(isCount) &&
    Array.isArray(value.lines) &&
    value.lines.every((line) => typeof line === "string")
  );
}

function isCount(value: unknown): boolean {
  return typeof value === "number" && Number.isInteger(value) && value >= 0;
}
