import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { isUnrenderable } from "./renderable.ts";

export type ToolUse = Extract<SessionContentBlock, { kind: "tool_use" }>;

/** The texts that a call reported for one edit. */
export interface CapturedTexts {
  old?: string;
  new?: string;
}

/** A change with as much of its texts as can be drawn, and an honest word on how much that is. */
export function capturedChange(
  change: Omit<FileChange, "fidelity" | "old" | "new">,
  texts: CapturedTexts,
  isTruncated = false,
): FileChange {
  if (isTruncated) return { ...change, fidelity: "truncated" };
  const isBinary = [texts.old, texts.new].some((text) => text && isUnrenderable(text));
  if (isBinary) return { ...change, fidelity: "binary" };
  return { ...change, ...texts, fidelity: texts.old === undefined ? "result_only" : "full" };
}
