import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { fileTree, type TreeNode } from "./file-tree.ts";
import type { ShownPaths } from "./shown-paths.ts";
import { treePaths } from "./tree-rows.tsx";

/** The files as a tree of their shown paths, which are all different. */
export function treeOf(files: readonly FileSummary[], shown: ShownPaths): TreeNode[] {
  return fileTree(
    files.map((file) => ({
      path: shown(file.path).text,
      added: file.added,
      removed: file.removed,
      lines: lineCountState(file),
    })),
  );
}

/** The files from top to bottom of their tree, so that cards read in the same order. */
export function inTreeOrder(files: readonly FileSummary[], shown: ShownPaths): FileSummary[] {
  const byShown = new Map(files.map((file) => [shown(file.path).text, file]));
  return treePaths(treeOf(files, shown)).flatMap((path) => byShown.get(path) ?? []);
}

/** The files whose shown or reported path holds what was typed. */
export function matchingFiles(
  files: readonly FileSummary[],
  shown: ShownPaths,
  typed: string,
): readonly FileSummary[] {
  const words = typed.trim().toLowerCase();
  return files.filter(({ path }) =>
    [shown(path).text, path].some((text) => text.toLowerCase().includes(words)),
  );
}
