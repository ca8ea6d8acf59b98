import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { LineCounts } from "@quillmere/changes/line-diff.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { displayPath } from "./display-path.ts";

/** From this width on the panel offers the side-by-side layout. */
const WIDE = 900;
/** Below this width a file's name stands without its folder. */
const NARROW = 420;

/** What the panel's own width allows. Until it is known, the least. */
export function panelRoom(width: number | undefined): { isWide: boolean; showsFolder: boolean } {
  return {
    isWide: width !== undefined && width >= WIDE,
    showsFolder: width === undefined || width >= NARROW,
  };
}

export interface PanelFile {
  file: FileSummary;
  index: number;
  folder: string;
  name: string;
  /** The whole path, for a tooltip. */
  full: string;
  /** None when they are unknown: that is not zero. */
  counts?: LineCounts;
  /** Where the arrows lead, around the ends of the list. */
  previous: string;
  next: string;
}

/** The file to show: the chosen one, or the first. */
export function panelFile(
  files: readonly FileSummary[],
  chosen: string | null | undefined,
  root: string | null,
): PanelFile | undefined {
  const index = Math.max(
    0,
    files.findIndex(({ path }) => path === chosen),
  );
  const file = files[index];
  if (!file) return undefined;
  const { text, full } = displayPath(file.path, root);
  const end = text.lastIndexOf("/") + 1;
  return {
    file,
    index,
    folder: text.slice(0, end),
    name: text.slice(end),
    full,
    counts: lineCountState(file) === "unknown" ? undefined : file,
    previous: files.at(index - 1)?.path ?? file.path,
    next: files[(index + 1) % files.length]?.path ?? file.path,
  };
}
