import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { FileChange, WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { WORKTREE_TOOL_NAME } from "./change-hunks.ts";
import { isUnrenderable } from "./renderable.ts";
import { patchText } from "./result-patch.ts";

/** What git saw change between two moments of a session. */
export interface WorktreeRecord extends Pick<FilesChangedPayload, "files" | "span"> {
  eventId: string;
  /** The repository's folder on the machine that ran the session. */
  root?: string;
}

const KIND_OF_STATUS = {
  added: "created",
  modified: "modified",
  deleted: "deleted",
  renamed: "renamed",
} as const;

export function worktreeFileChanges(record: WorktreeRecord, agent?: string | null): FileChange[] {
  // Between two turns the agent does not work: these edits are almost always a person's.
  const author = record.span === "between_turns" ? undefined : (agent ?? undefined);
  return record.files.map((file, index) => ({
    path: file.path,
    previousPath: file.previousPath,
    kind: KIND_OF_STATUS[file.status],
    ...(file.added !== null &&
      file.removed !== null && { lines: { added: file.added, removed: file.removed } }),
    toolUseId: `worktree:${record.eventId}:${index}`,
    toolName: WORKTREE_TOOL_NAME,
    agent: author,
    outcome: "ok",
    ...contentOf(file, record.root),
  }));
}

type Content = Pick<FileChange, "fidelity" | "old" | "new" | "patch" | "blobs">;

function contentOf(file: WorktreeFileChange, root: string | undefined): Content {
  if (file.binary) return { fidelity: "binary" };
  if (file.patch && file.patch.length > 0) {
    if (isUnrenderable(patchText(file.patch))) return { fidelity: "binary" };
    const texts = file.truncated ? {} : { old: file.old, new: file.new };
    return { fidelity: "full", patch: file.patch, ...texts };
  }
  if (file.truncated) {
    const isInGit = root && (file.oldBlob || file.newBlob);
    const blobs = isInGit ? { root, old: file.oldBlob, new: file.newBlob } : undefined;
    return { fidelity: "truncated", blobs };
  }
  const { old = "", new: fresh = "" } = file;
  if (isUnrenderable(old) || isUnrenderable(fresh)) return { fidelity: "binary" };
  return { fidelity: "full", old, new: fresh };
}
