import { harnessKey } from "@quillmere/schema/agent-stamp.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { type MakersHarnessId, rowOfHarness } from "@quillmere/schema/harnesses.ts";
import { claudeFileChanges } from "./claude-changes.ts";
import { codexFileChanges } from "./codex-changes.ts";
import { opencodeFileChanges } from "./opencode-changes.ts";
import { harnessReportsEdits } from "./tool-names.ts";

/** How the calls of an agent say what they edited. */
const DIALECTS: Readonly<Record<MakersHarnessId, typeof claudeFileChanges>> = {
  "claude-code": claudeFileChanges,
  codex: codexFileChanges,
  gemini: claudeFileChanges,
  cursor: claudeFileChanges,
  opencode: opencodeFileChanges,
};

/**
 * The file edits that the tool calls among `blocks` made, in their order. What a call's result adds
 * comes from `withResultPatch` and `withResultCreated`.
 */
export function fileChangesFromBlocks(
  agent: string | null | undefined,
  blocks: readonly SessionContentBlock[],
): FileChange[] {
  if (!harnessReportsEdits(agent)) return [];
  // Agents that we don't know mostly took over the tools of Claude Code.
  const fileChanges = rowOfHarness(DIALECTS, harnessKey(agent)) ?? claudeFileChanges;
  return blocks.flatMap((block) =>
    block.kind === "tool_use" ? fileChanges(block, agent || undefined) : [],
  );
}
