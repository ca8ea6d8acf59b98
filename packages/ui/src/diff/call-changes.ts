import { fileChangesFromBlocks } from "@quillmere/changes/file-changes.ts";
import { withResultCreated, withResultPatch } from "@quillmere/changes/result-patch.ts";
import { type SessionFolders, withSessionPaths } from "@quillmere/changes/session-paths.ts";
import type { FileChange, PatchHunk } from "@quillmere/schema/file-changes.ts";

/** A tool call with its result, as the conversation pairs them. */
export interface PairedCall {
  toolUseId: string;
  name: string;
  input?: unknown;
  /** Capture cut the input. */
  truncated?: boolean;
  result?: {
    isError: boolean;
    content: string;
    patch?: PatchHunk[];
    created?: boolean;
    plan?: string;
  };
}

/** Changes numbered by the real file's lines, by the id of the call that they take the place of. */
export type EditAnchors = ReadonlyMap<string, FileChange>;

/** What a call did to files, with paths as seen from the session's folder `root`. */
export function changesForCall(
  call: PairedCall,
  agent: string | null | undefined,
  root?: SessionFolders,
  anchors?: EditAnchors,
): FileChange[] {
  const { toolUseId, name, input, truncated, result } = call;
  const reported = fileChangesFromBlocks(agent, [
    { kind: "tool_use", toolUseId, name, input, truncated },
  ]);
  const changes = result ? changesWithResult(reported, toolUseId, result) : reported;
  return changes.map((change) => withSessionPaths(anchors?.get(change.toolUseId) ?? change, root));
}

/** The changes that a call names, with what its result tells of them. */
export function changesWithResult(
  changes: readonly FileChange[],
  toolUseId: string,
  { isError, patch, created }: NonNullable<PairedCall["result"]>,
): readonly FileChange[] {
  if (isError) return changes;
  return withResultCreated(withResultPatch(changes, toolUseId, patch), created);
}
