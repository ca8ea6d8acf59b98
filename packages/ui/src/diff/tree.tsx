/*
 * Fits summaries of changed files to `TreeRows`, which knows files only by the path in their node.
 * It builds the nodes and a map from shown text back to the summary, so callers describe and
 * receive whole files.
 */
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { useMemo } from "react";
import { treeOf } from "./files-changed-model.ts";
import { LineCounts } from "./line-counts.tsx";
import type { ShownPaths } from "./shown-paths.ts";
import { type TreeFile, TreeRows, type TreeRowsProps } from "./tree-rows.tsx";

interface TreeProps extends Pick<TreeRowsProps, "inset" | "className"> {
  files: readonly FileSummary[];
  shown: ShownPaths;
  /** How a file stands in the tree; its counts end the row where nothing else does. */
  rowOf: (file: FileSummary) => TreeFile;
  onPick: (file: FileSummary) => void;
}

/** Changed files to choose from. */
export function Tree({ files, shown, rowOf, onPick, ...place }: TreeProps) {
  const nodes = useMemo(() => treeOf(files, shown), [files, shown]);
  // Must use the same `shown` as the nodes, or lookups miss. Two files with one text would leave
  // only the later here.
  const byShown = useMemo(
    () => new Map(files.map((file) => [shown(file.path).text, file])),
    [files, shown],
  );
  return (
    <TreeRows
      {...place}
      nodes={nodes}
      onPick={(path) => {
        const file = byShown.get(path);
        if (file) onPick(file);
      }}
      fileOf={({ path, added, removed, lines = "known" }) => {
        const file = byShown.get(path);
        // Without a file the row is left out.
        if (!file) return undefined;
        const counts = <LineCounts added={added} removed={removed} state={lines} />;
        // `rowOf` is spread last, so an `end` of its own replaces the counts, even one that is set
        // to undefined.
        return { end: counts, ...rowOf(file) };
      }}
    />
  );
}
