import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { canonicalRelativePath, isAbsolutePath, relativePath } from "@quillmere/schema/paths.ts";

/** A path as seen from the session's folder; "../" leads to a file outside it. */
export function sessionPath(path: string, cwd: string | null | undefined): string {
  if (!isAbsolutePath(path)) return canonicalRelativePath(path) || path;
  return (cwd && relativePath(path, cwd)) || path;
}

export function withSessionPaths(change: FileChange, cwd: string | null | undefined): FileChange {
  const path = sessionPath(change.path, cwd);
  const previousPath = change.previousPath && sessionPath(change.previousPath, cwd);
  if (path === change.path && previousPath === change.previousPath) return change;
  return { ...change, path, previousPath };
}
