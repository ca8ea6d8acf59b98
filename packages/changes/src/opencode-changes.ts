import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { capturedChange, type ToolUse } from "./captured-change.ts";
import { codexFileChanges } from "./codex-changes.ts";
import { patchTextChanges } from "./patch-text.ts";
import { salvageInput, textOf } from "./tool-input.ts";

/** The edits of an OpenCode call: its own tools, or a patch in the form that Codex uses. */
export function opencodeFileChanges(block: ToolUse, agent?: string): FileChange[] {
  const { fields, isTruncated } = salvageInput(block.input);
  const isCut = isTruncated || block.truncated === true;
  if (block.name === "apply_patch") {
    const patch = textOf(fields?.patchText);
    if (patch === undefined || isCut) return [];
    return codexFileChanges(
      { ...block, input: { changes: patchTextChanges(patch), patch } },
      agent,
    );
  }
  if (!fields || (block.name !== "edit" && block.name !== "write")) return [];
  const path = textOf(fields.filePath) || textOf(fields.path);
  if (!path) return [];
  const base = { path, toolUseId: block.toolUseId, toolName: block.name, agent };
  return [
    block.name === "write"
      ? capturedChange({ ...base, kind: "written" }, { new: textOf(fields.content) }, isCut)
      : capturedChange(
          { ...base, kind: "modified" },
          { old: textOf(fields.oldString), new: textOf(fields.newString) },
          isCut,
        ),
  ];
}
