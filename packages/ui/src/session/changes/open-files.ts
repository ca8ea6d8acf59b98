import { canonicalRelativePath, isAbsolutePath, pathInside } from "@quillmere/schema/paths.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { fileLines } from "./file-tallies.ts";

/** Up to this many files, every small one opens by itself. */
const OPEN_FIRST = 8;
/** Of longer lists only the first ones do. */
const OPEN_OF_MANY = 3;
/** A file with this many lines of diff waits until it is asked for. */
const LONG_FILE = 400;

/** A file that a link names. */
export interface FileTarget {
  path: string;
}

/** The files that stand open when a list first shows. */
export function firstOpen(files: readonly FileSummary[]): Set<string> {
  const some = files.length <= OPEN_FIRST ? files : files.slice(0, OPEN_OF_MANY);
  return new Set(some.filter((file) => fileLines(file) < LONG_FILE).map(({ path }) => path));
}

/**
 * The file that a link names. A thread tells paths from the folder of the session, git from that of
 * the repository: without the very path, the one file counts whose path ends alike.
 */
export function fileAt(
  files: readonly FileSummary[],
  path: string,
  root: string | null,
): FileSummary | undefined {
  const inside = isAbsolutePath(path) ? (pathInside(path, root) ?? path) : path;
  const exact = files.find((file) => file.path === path || file.path === inside);
  if (exact) return exact;
  const end = `/${canonicalRelativePath(inside).replace(/^(?:\.\.\/)+/, "")}`;
  const alike = files.filter((file) => {
    const own = `/${file.path}`;
    return own.endsWith(end) || end.endsWith(own);
  });
  return alike.length === 1 ? alike[0] : undefined;
}
