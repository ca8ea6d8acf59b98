import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { trackerName } from "./tracker-name.ts";

/** What deleting leaves alone, where issues came from a tracker. */
export function scopeNote(
  issues: readonly Pick<IssueRow, "ref" | "provider">[],
): string | undefined {
  const synced = issues.flatMap(({ ref, provider }) => (provider ? [{ ref, provider }] : []));
  if (synced.length === 0) return undefined;
  const trackers = [...new Set(synced.map(({ provider }) => trackerName(provider)))].join(" and ");
  const isOne = synced.length === 1;
  const [is, stay, them] = isOne ? ["is", "stays", "it"] : ["are", "stay", "them"];
  const where =
    issues.length === 1
      ? `${synced[0]?.ref} stays in ${trackers}.`
      : `${synced.length} of these ${is} synced from ${trackers} and ${stay} there.`;
  return `${where} Quillmere deletes only its own copy, and later syncs will not bring ${them} back.`;
}
