import type { DocVersionEntry } from "@quillmere/schema/procedures/docs.ts";

/** Saves at most this far apart are one sitting. */
const SITTING_GAP_MS = 30 * 60_000;

/** What was written in one sitting. */
export interface VersionGroup {
  /** The newest first, at least one. */
  versions: DocVersionEntry[];
  latest: DocVersionEntry;
  /** Principal ids, each once. */
  contributors: string[];
  /** The newest version of the sitting before: its changes are counted from there. */
  before: number | undefined;
}

/** The sittings in which a doc was written, out of its versions with the newest first. */
export function groupVersions(versions: readonly DocVersionEntry[]): VersionGroup[] {
  const groups: DocVersionEntry[][] = [];
  for (const version of versions) {
    const group = groups.at(-1);
    const newer = group?.at(-1);
    const isOneSitting =
      newer &&
      !(stands(newer) || stands(version)) &&
      Date.parse(newer.savedAt) - Date.parse(version.savedAt) <= SITTING_GAP_MS;
    if (group && isOneSitting) group.push(version);
    else groups.push([version]);
  }
  return groups.flatMap((group, place) => {
    const [latest] = group;
    const before = groups[place + 1]?.[0]?.version;
    return latest ? [{ versions: group, latest, contributors: writersOf(group), before }] : [];
  });
}

/** A version that was named to be found, or that put an earlier one back. */
function stands({ name, restoredFrom }: DocVersionEntry): boolean {
  return Boolean(name) || restoredFrom !== null;
}

function writersOf(group: readonly DocVersionEntry[]): string[] {
  return [...new Set(group.toReversed().flatMap(contributorsOf))];
}

export function contributorsOf({ contributors, savedBy }: DocVersionEntry): string[] {
  if (contributors.length > 0) return contributors;
  return savedBy === null ? [] : [savedBy];
}
