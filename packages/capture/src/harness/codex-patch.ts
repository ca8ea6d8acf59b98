import { patchTextChanges } from "@quillmere/changes/patch-text.ts";
import { isAbsolutePath, joinPath } from "@quillmere/schema/paths.ts";
import { isRecord, type Json, recordOf } from "./json.ts";

/** What Codex says a patch did to each file; nothing when this version does not say it. */
export function reportedChanges(value: unknown, folder: string): Json | undefined {
  const entries = Object.entries(recordOf(value)).filter(([, change]) => isRecord(change));
  return entries.length > 0 ? byAbsolutePath(entries, folder) : undefined;
}

export function changesOfPatch(patch: string, folder: string): Json {
  return byAbsolutePath(Object.entries(patchTextChanges(patch)), folder);
}

function byAbsolutePath(entries: [string, unknown][], folder: string): Json {
  return Object.fromEntries(
    entries.map(([path, change]) => {
      const { type, content, unified_diff } = recordOf(change);
      const absolute = isAbsolutePath(path) ? path : joinPath(folder, path);
      return [absolute, { type, content, unified_diff }];
    }),
  );
}
