import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { canonicalRelativePath, isAbsolutePath, relativePath } from "@quillmere/schema/paths.ts";

/** The checkouts that our runs work in stand beside each other: "harbor-log-7082388c". */
const RUN_CHECKOUT = /^(.+[\\/]\.quillmere[\\/]worktrees[\\/][^\\/]+-)[0-9a-f]{8}(?=[\\/]|$)/;

/** A path as seen from the session's folder; "../" leads to a file outside it. */
export function sessionPath(path: string, cwd: string | null | undefined): string {
  if (!isAbsolutePath(path)) return canonicalRelativePath(path) || path;
  return (cwd && relativePath(inOwnCheckout(path, cwd), cwd)) || path;
}

/** A fork tells its source's work, which was done in another checkout of the same repository. */
function inOwnCheckout(path: string, cwd: string): string {
  const [own, beside] = RUN_CHECKOUT.exec(cwd) ?? [];
  const [other, name] = RUN_CHECKOUT.exec(path) ?? [];
  return own && other && name === beside ? own + path.slice(other.length) : path;
}

export function withSessionPaths(change: FileChange, cwd: string | null | undefined): FileChange {
  const path = sessionPath(change.path, cwd);
  const previousPath = change.previousPath && sessionPath(change.previousPath, cwd);
  if (path === change.path && previousPath === change.previousPath) return change;
  return { ...change, path, previousPath };
}
