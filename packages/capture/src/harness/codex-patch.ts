import { patchTextChanges } from "@quillmere/changes/patch-text.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { isAbsolutePath, joinPath } from "@quillmere/schema/paths.ts";
import { agentSays, type Thread } from "./codex-thread.ts";
import { type Reading, readInTurn } from "./fact.ts";
import { isRecord, type Json, recordOf } from "./json.ts";
import { forgetting, recalled, withTold } from "./recent.ts";

const DELETED = /^\*\*\* Delete File: (.+)$/gm;

interface PatchEnd {
  /** What changed, as Codex reports it. */
  changes?: unknown;
  /** Why it was not applied. */
  failure?: string;
}

/** An applied patch is its own outcome: its call is told now, without a result. */
export function patched(
  state: Thread,
  callId: string | undefined,
  { changes: reported, failure }: PatchEnd,
): Reading<Thread> {
  const held = recalled(state.patches, callId ?? "");
  if (!callId || !held) return { state, facts: [] };
  const patches = forgetting(state.patches, callId);
  const changes = changesOf(held.text, reported, state.folder);
  const input = { changes, patch: held.text };
  const result: SessionContentBlock[] =
    failure === undefined
      ? []
      : [{ kind: "tool_result", toolUseId: callId, isError: true, content: failure }];
  return agentSays(
    { ...state, patches, settledPatches: withTold(state.settledPatches, callId) },
    held.id,
    "",
    [{ kind: "tool_use", toolUseId: callId, name: "apply_patch", input }, ...result],
  );
}

/** The person stopped the agent before it heard what became of them. */
export function cutPatches(state: Thread): Reading<Thread> {
  return readInTurn(state, state.patches, (before, [callId]) =>
    patched(before, callId, { failure: "Interrupted" }),
  );
}

/** What a patch did to each file: as Codex says, or where this version does not, as the patch reads. */
function changesOf(patch: string, reported: unknown, folder: string): Json {
  const written = byAbsolutePath(Object.entries(patchTextChanges(patch)), folder);
  const entries = Object.entries(recordOf(reported)).filter(([, change]) => isRecord(change));
  const changes = entries.length > 0 ? byAbsolutePath(entries, folder) : written;
  for (const [, path = ""] of patch.matchAll(DELETED)) {
    const again = written.get(absolute(path.trim(), folder));
    // Deleted and added by the same patch: the file was written anew.
    if (again?.type === "add")
      changes.set(absolute(path.trim(), folder), { ...again, type: "update" });
  }
  return Object.fromEntries(changes);
}

function byAbsolutePath(entries: [string, unknown][], folder: string): Map<string, Json> {
  return new Map(
    entries.map(([path, change]) => {
      const { type, content, unified_diff } = recordOf(change);
      return [absolute(path, folder), { type, content, unified_diff }];
    }),
  );
}

function absolute(path: string, folder: string): string {
  return isAbsolutePath(path) ? path : joinPath(folder, path);
}
