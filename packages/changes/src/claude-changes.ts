import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { type CapturedTexts, capturedChange, type ToolUse } from "./captured-change.ts";
import { shellFileChanges } from "./shell-writes.ts";
import { type InputFields, isFields, pathOf, salvageInput, textOf } from "./tool-input.ts";
import { EDIT_TOOLS, SHELL_TOOL_NAMES } from "./tool-names.ts";

/** The edits of a call in the dialect that Claude Code, Gemini, Cursor and our own agent speak. */
export function claudeFileChanges(block: ToolUse, agent?: string): FileChange[] {
  if (SHELL_TOOL_NAMES.has(block.name)) return shellFileChanges(block, agent);
  if (!EDIT_TOOLS.has(block.name)) return [];
  const salvaged = salvageInput(block.input);
  const path = salvaged.fields && pathOf(salvaged.fields);
  if (!salvaged.fields || !path) return [];
  const isTruncated = salvaged.isTruncated || block.truncated === true;
  return editsOf(block.name, salvaged.fields).map(({ key, texts, ...edit }) =>
    capturedChange(
      { path, ...edit, toolUseId: `${block.toolUseId}${key}`, toolName: block.name, agent },
      texts,
      isTruncated,
    ),
  );
}

interface Edit {
  kind: "modified" | "written";
  /** Tells the edits of one call apart. */
  key: string;
  texts: CapturedTexts;
  replaceAll?: boolean;
}

function editsOf(tool: string, fields: InputFields): Edit[] {
  if (tool === "Write") {
    return [{ kind: "written", key: "", texts: { new: textOf(fields.content) } }];
  }
  if (tool !== "MultiEdit") return [replacement(fields, "")];
  const edits: unknown[] = Array.isArray(fields.edits) ? fields.edits : [];
  if (edits.length === 0) return [{ kind: "modified", key: "", texts: {} }];
  return edits.flatMap((edit, index) => (isFields(edit) ? [replacement(edit, `#${index}`)] : []));
}

function replacement(fields: InputFields, key: string): Edit {
  const texts = {
    old: textOf(fields.old_string) ?? textOf(fields.old_source),
    new: textOf(fields.new_string) ?? textOf(fields.new_source),
  };
  const all = fields.replace_all;
  return { kind: "modified", key, texts, ...(typeof all === "boolean" && { replaceAll: all }) };
}
