import type { FileChange } from "@quillmere/schema/file-changes.ts";
import {
  canonicalRelativePath,
  isAbsolutePath,
  pathInside,
  relativePath,
} from "@quillmere/schema/paths.ts";

/** The checkouts that our runs work in stand beside each other: "harbor-log-7082388c". */
const RUN_CHECKOUT = /^(.+[\\/]\.quillmere[\\/]worktrees[\\/][^\\/]+-)[0-9a-f]{8}(?=[\\/]|$)/;

/**
 * The folder of a session, or all that it worked in, the present one first: checkouts of the same
 * repository, in which the same files stand.
 */
export type SessionFolders = string | null | undefined | readonly (string | null | undefined)[];

/** A path as seen from the session's folder; "../" leads to a file outside it. */
export function sessionPath(path: string, folders: SessionFolders): string {
  if (!isAbsolutePath(path)) return canonicalRelativePath(path) || path;
  const known = [folders].flat().filter((folder) => !!folder);
  const [cwd] = known;
  if (!cwd) return path;
  const own = inOwnCheckout(path, cwd);
  for (const folder of known) {
    const inside = pathInside(own, folder);
    if (inside) return inside;
  }
  return relativePath(own, cwd) || path;
}

/** A fork tells its source's work, which was done in another checkout of the same repository. */
function inOwnCheckout(path: string, cwd: string): string {
  const [own, beside] = RUN_CHECKOUT.exec(cwd) ?? [];
  const [other, name] = RUN_CHECKOUT.exec(path) ?? [];
  return own && other && name === beside ? own + path.slice(other.length) : path;
}

export function withSessionPaths(change: FileChange, folders: SessionFolders): FileChange {
  const path = sessionPath(change.path, folders);
  const previousPath = change.previousPath && sessionPath(change.previousPath, folders);
  if (path === change.path && previousPath === change.previousPath) return change;
  return { ...change, path, previousPath };
}
