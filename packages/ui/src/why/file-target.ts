import { changeHunks } from "@quillmere/changes/change-hunks.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { pathInside } from "@quillmere/schema/paths.ts";

/** The path as seen from the repository's folder; one outside it stays as it is. */
export function repoRelative(path: string, root: string | null | undefined): string {
  return pathInside(path, root) ?? path;
}

/** The line to ask about in a changed file: the first that the latest edit wrote. */
export function firstChangedLine(changes: readonly FileChange[]): number {
  for (const change of changes.toReversed()) {
    if (change.outcome === "error") continue;
    const hunks = changeHunks(change, 0);
    const added = hunks.flatMap(({ lines }) => lines).find(({ kind }) => kind === "add");
    const line = added?.newLine ?? hunks[0]?.newStart;
    if (line) return line;
  }
  return 1;
}
