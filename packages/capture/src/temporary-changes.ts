import type { PatchHunk } from "@quillmere/schema/file-changes.ts";
export function isConsistent(patch: PatchHunk[]): boolean {
  return (
    patch.length > 0 &&
    patch.every((h) => {
      const n = (c: string) => h.lines.filter((l) => l[0] === c).length;
      return n(" ") + n("-") === h.oldLines && n(" ") + n("+") === h.newLines;
    })
  );
}
export function parseUnifiedDiff(diff: string): PatchHunk[] | undefined {
  const hunks: PatchHunk[] = [];
  for (const line of diff.split("\n")) {
    const m = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(line);
    if (m)
      hunks.push({
        oldStart: Number(m[1]),
        oldLines: Number(m[2] ?? 1),
        newStart: Number(m[3]),
        newLines: Number(m[4] ?? 1),
        lines: [],
      });
    else if (/^[ +-]/.test(line)) hunks.at(-1)?.lines.push(line);
  }
  return isConsistent(hunks) ? hunks : undefined;
}
export function patchTextChanges(body: string): Record<string, { type: string; content?: string }> {
  const changes: Record<string, { type: string; content?: string }> = {};
  for (const m of body.matchAll(/^\*\*\* (Add|Update|Delete) File: (.*)$/gm))
    changes[(m[2] ?? "").trim()] = { type: (m[1] ?? "").toLowerCase() };
  return changes;
}
