import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { Check } from "lucide-react";
import type { TreeNode } from "./file-tree.ts";
import { LineCounts } from "./line-counts.tsx";
import type { ShownPaths } from "./shown-paths.ts";
import { TreeRows } from "./tree-rows.tsx";

interface TreeProps {
  nodes: readonly TreeNode[];
  files: readonly FileSummary[];
  shown: ShownPaths;
  isViewed: (file: FileSummary) => boolean;
  current: string | undefined;
  /** Gets the path as it was reported. */
  onPick: (path: string) => void;
}

/** The changed files to choose from, the viewed ones ticked off. */
export function Tree({ nodes, files, shown, isViewed, current, onPick }: TreeProps) {
  const byShown = new Map(files.map((file) => [shown(file.path).text, file]));
  return (
    <TreeRows
      nodes={nodes}
      inset={8}
      onPick={(path) => {
        const file = byShown.get(path);
        if (file) onPick(file.path);
      }}
      fileOf={({ path }) => {
        const file = byShown.get(path);
        if (!file) return undefined;
        const isDone = isViewed(file);
        return {
          title: shown(file.path).full,
          isCurrent: file.path === current,
          isDone,
          end: isDone ? (
            <Check size={14} aria-label="Viewed" />
          ) : (
            <LineCounts added={file.added} removed={file.removed} state={lineCountState(file)} />
          ),
        };
      }}
    />
  );
}
