import { harnessKey } from "@quillmere/schema/agent-stamp.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { claudeFileChanges } from "./claude-changes.ts";
import { codexFileChanges } from "./codex-changes.ts";
import { opencodeFileChanges } from "./opencode-changes.ts";
import { harnessReportsEdits } from "./tool-names.ts";

/**
 * The file edits that the tool calls among `blocks` made, in their order. What a call's result adds
 * comes from `withResultPatch` and `withResultCreated`.
 */
export function fileChangesFromBlocks(
  agent: string | null | undefined,
  blocks: readonly SessionContentBlock[],
): FileChange[] {
  if (!harnessReportsEdits(agent)) return [];
  const fileChanges = dialectOf(agent);
  return blocks.flatMap((block) =>
    block.kind === "tool_use" ? fileChanges(block, agent || undefined) : [],
  );
}

function dialectOf(agent: string | null | undefined) {
  const harness = harnessKey(agent);
  if (harness === "codex") return codexFileChanges;
  return harness === "opencode" ? opencodeFileChanges : claudeFileChanges;
}
