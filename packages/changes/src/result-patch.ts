import type { FileChange, PatchHunk } from "@quillmere/schema/file-changes.ts";
import { isConsistent } from "./change-hunks.ts";
import { isUnrenderable } from "./renderable.ts";
import { EDIT_TOOLS } from "./tool-names.ts";

/** OpenCode's tool, too, says where it edited. */
const PATCHED_TOOLS: ReadonlySet<string> = new Set([...EDIT_TOOLS, "edit"]);

/** The changes of one call with the patch that its result brought, which tells where they stand. */
export function withResultPatch(
  changes: readonly FileChange[],
  callToolUseId: string,
  patch: readonly PatchHunk[] | undefined,
): FileChange[] {
  const [first] = changes;
  if (!patch || !first) return [...changes];
  if (changes.length === 1 || first.toolName !== "MultiEdit") {
    return changes.map((change) => withPatch(change, patch));
  }
  // The patch is of the whole call: on each edit its lines would count several times.
  const { old: _old, new: _new, replaceAll: _all, ...call } = first;
  const whole = withPatch({ ...call, toolUseId: callToolUseId }, patch);
  return whole.patch ? [whole] : [...changes];
}

function withPatch(change: FileChange, patch: readonly PatchHunk[]): FileChange {
  if (!PATCHED_TOOLS.has(change.toolName) || !isConsistent(patch)) return change;
  if (isUnrenderable(patchText(patch))) return change;
  return { ...change, fidelity: "full", patch: [...patch] };
}

/** The lines of a patch without their marks. */
export function patchText(patch: readonly PatchHunk[]): string {
  return patch.flatMap(({ lines }) => lines.map((line) => line.slice(1))).join("\n");
}

/** A whole-file write made a new file only if its result says so. */
export function withResultCreated(
  changes: readonly FileChange[],
  created: boolean | undefined,
): FileChange[] {
  return changes.map((change) =>
    created === true && change.toolName === "Write" && change.kind === "written"
      ? { ...change, kind: "created" }
      : change,
  );
}
