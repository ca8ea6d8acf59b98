import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { capturedChange, type ToolUse } from "./captured-change.ts";
import { excerptHunks, patchSections } from "./patch-text.ts";
import { isUnrenderable } from "./renderable.ts";
import { sectionFinder } from "./section-finder.ts";
import { isFields, salvageInput, textOf } from "./tool-input.ts";
import { parseUnifiedDiff } from "./unified-diff.ts";

/** The edits of an applied patch. Codex reports the files that it changed and the patch's text. */
export function codexFileChanges(block: ToolUse, agent?: string): FileChange[] {
  if (block.name !== "apply_patch") return [];
  const { fields, isTruncated } = salvageInput(block.input);
  if (!fields || isTruncated || block.truncated) return [];
  const { changes } = fields;
  if (!isFields(changes) || Array.isArray(changes)) return [];
  const sectionOf = sectionFinder(patchSections(textOf(fields.patch) ?? ""));
  return Object.entries(changes)
    .filter(([path]) => path !== "")
    .flatMap(([path, entry]) => {
      const toolUseId = `${block.toolUseId}:${path}`;
      const base = { path, toolUseId, toolName: block.name, agent };
      return changesOf(base, entryOf(entry), () => sectionOf(path)?.lines ?? []);
    });
}

type Base = Pick<FileChange, "path" | "toolUseId" | "toolName" | "agent">;

interface Entry {
  type: string;
  content?: string;
  unifiedDiff?: string;
}

function entryOf(entry: unknown): Entry {
  const fields = isFields(entry) ? entry : {};
  return {
    type: textOf(fields.type) ?? "update",
    content: textOf(fields.content),
    unifiedDiff: textOf(fields.unified_diff),
  };
}

function changesOf(base: Base, entry: Entry, section: () => readonly string[]): FileChange[] {
  if (entry.type === "delete") return [{ ...base, kind: "deleted", fidelity: "full" }];
  if (entry.type === "add")
    return [capturedChange({ ...base, kind: "created" }, { new: entry.content })];
  const patch = entry.unifiedDiff ? parseUnifiedDiff(entry.unifiedDiff) : undefined;
  if (patch && !isUnrenderable(patch.flatMap(({ lines }) => lines).join("\n"))) {
    return [{ ...base, kind: "modified", fidelity: "full", patch }];
  }
  const excerpts = excerptHunks(section());
  if (excerpts.length > 0 && !excerpts.some((hunk) => isUnrenderable(`${hunk.old}\n${hunk.new}`))) {
    return excerpts.map((hunk) => ({ ...base, kind: "modified", fidelity: "full", ...hunk }));
  }
  return [capturedChange({ ...base, kind: "written" }, { new: entry.content })];
}
