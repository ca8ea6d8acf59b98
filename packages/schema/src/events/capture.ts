import { z } from "zod";
import { WorktreeFileChange, WorktreeObjectId } from "../file-changes.ts";
import { IsoDateTime } from "./envelope.ts";
import { count, filled, inSession } from "./fields.ts";

/**
 * The files that changed between two git trees, whatever changed them. Without `span` that is an
 * agent's turn; "between_turns" is most likely the person's own work.
 */
export const FilesChangedPayload = z.object({
  ...inSession,
  /** The repository's folder on the machine that ran the turn. */
  root: filled,
  startedAt: IsoDateTime,
  endedAt: IsoDateTime,
  baseTree: WorktreeObjectId,
  headTree: WorktreeObjectId,
  files: z.array(WorktreeFileChange).min(1).max(500),
  /** Changed files beyond the list. */
  omittedFiles: count.optional(),
  span: z.enum(["turn", "between_turns", "commit"]).optional(),
  commit: z
    .object({
      sha: WorktreeObjectId,
      parent: WorktreeObjectId.optional(),
      subject: z.string().max(1000).optional(),
    })
    .optional(),
});
export type FilesChangedPayload = z.infer<typeof FilesChangedPayload>;

/** Whether a session's work lands while it is written, or when each turn ends (the default). */
export const CaptureMode = z.enum(["continuous", "per-turn"]);
export type CaptureMode = z.infer<typeof CaptureMode>;

export const CaptureModeChangedPayload = z.object({
  ...inSession,
  mode: CaptureMode,
  harness: filled,
});
export type CaptureModeChangedPayload = z.infer<typeof CaptureModeChangedPayload>;
