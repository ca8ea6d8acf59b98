import { z } from "zod";
import { count, filled } from "./events/fields.ts";
import { GIT_OBJECT_ID } from "./ids.ts";

/** The stored input of a tool call that edits no file, in characters; cut in the middle of its JSON. */
export const TOOL_INPUT_MAX = 2000;

/** The stored input of a file-editing tool call is kept whole up to this size. */
export const FILE_EDIT_INPUT_MAX_BYTES = 1024 * 1024;

/** A git object as the records of a working tree name it. */
export const WorktreeObjectId = z.string().regex(GIT_OBJECT_ID);

/** "written": the harness gave the contents and did not say whether the file existed before. */
export const FileChangeKind = z.enum(["created", "modified", "deleted", "renamed", "written"]);
export type FileChangeKind = z.infer<typeof FileChangeKind>;

/**
 * How much of an edit survived capture. Readers branch on this, never on which fields are absent.
 * "truncated": the content is not whole, its line counts are unknown. "result_only": the state
 * before was never reported.
 */
export const FileChangeFidelity = z.enum(["full", "truncated", "result_only", "binary"]);
export type FileChangeFidelity = z.infer<typeof FileChangeFidelity>;

/** Whether the tool call behind an edit took effect; after an "error" the edit never happened. */
export const FileChangeOutcome = z.enum(["ok", "error", "pending"]);
export type FileChangeOutcome = z.infer<typeof FileChangeOutcome>;

/** One hunk of a unified diff. Each line keeps its prefix: " ", "-" or "+". */
export const PatchHunk = z.object({
  oldStart: count,
  oldLines: count,
  newStart: count,
  newLines: count,
  lines: z.array(z.string()),
});
export type PatchHunk = z.infer<typeof PatchHunk>;

/** One file edit of a session, in one shape for every harness. Derived from its blocks, never logged. */
export const FileChange = z.object({
  /** Repository-relative or absolute, as the harness reported it. */
  path: filled,
  previousPath: z.string().optional(),
  kind: FileChangeKind,
  fidelity: FileChangeFidelity,
  /** The changed region before; only with fidelity "full". */
  old: z.string().optional(),
  /** The changed region after; never with "truncated" or "binary". */
  new: z.string().optional(),
  /** Numbered against the real file, unlike hunks that a reader derives from `old` and `new`. */
  patch: z.array(PatchHunk).optional(),
  /** Lines of the file, where the harness reports them. */
  range: z.object({ start: count, end: count }).optional(),
  /** Counts that the source measured itself; they hold whatever the fidelity. */
  lines: z.object({ added: count, removed: count }).optional(),
  /**
   * Where `patch` came from when the harness did not send it: the edit replayed on the file as git
   * saw it, git's diff of the whole turn, or the file before the session against the file now.
   */
  basis: z.enum(["replayed", "turn", "net"]).optional(),
  /** The two sides in git, on the machine that ran the session, when too large to carry. */
  blobs: z
    .object({
      root: filled,
      old: WorktreeObjectId.optional(),
      new: WorktreeObjectId.optional(),
    })
    .optional(),
  /** One edit that stands for several hunks. */
  replaceAll: z.boolean().optional(),
  toolUseId: filled,
  toolName: filled,
  agent: z.string().optional(),
  /** Absent when nobody looked for the call's result; then it counts as "ok". */
  outcome: FileChangeOutcome.optional(),
  /** The failure text; only with outcome "error". */
  resultContent: z.string().optional(),
});
export type FileChange = z.infer<typeof FileChange>;

/** One file that changed during a turn, read from the working tree, whatever changed it. */
export const WorktreeFileChange = z.object({
  /** Absolute, like the paths that edit tools report. */
  path: filled,
  previousPath: filled.optional(),
  status: z.enum(["added", "modified", "deleted", "renamed"]),
  /** Git's own counts; null for a binary file. */
  added: count.nullable(),
  removed: count.nullable(),
  binary: z.boolean().optional(),
  /** Another repository stands here, and came to another commit. */
  isSubmodule: z.literal(true).optional(),
  /** The whole file before and after; absent on a side that does not exist or is not text. */
  old: z.string().optional(),
  new: z.string().optional(),
  /** Over the recorder's size limit: listed and counted, without its contents. */
  truncated: z.boolean().optional(),
  /** Bytes on disk of an untracked file that was not read. */
  size: count.optional(),
  /** When the file on disk last changed, as far as a turn was recorded while it stood there. */
  changedAt: z.iso.datetime().optional(),
  oldBlob: WorktreeObjectId.optional(),
  newBlob: WorktreeObjectId.optional(),
  /** Git's own hunks; without them readers diff `old` against `new`. */
  patch: z.array(PatchHunk).optional(),
});
export type WorktreeFileChange = z.infer<typeof WorktreeFileChange>;
