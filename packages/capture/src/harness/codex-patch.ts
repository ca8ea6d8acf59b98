import { patchTextChanges } from "@quillmere/changes/patch-text.ts";
import { isAbsolutePath, joinPath } from "@quillmere/schema/paths.ts";
import { isRecord, type Json, recordOf } from "./json.ts";

const DELETED = /^\*\*\* Delete File: (.+)$/gm;

/** What a patch did to each file: as Codex says, or where this version does not, as the patch reads. */
export function changesOf(patch: string, reported: unknown, folder: string): Json {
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
