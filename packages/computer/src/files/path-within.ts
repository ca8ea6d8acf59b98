import { realpathSync } from "node:fs";
import { posix, resolve, win32 } from "node:path";

/** Whether a folder is the root or lies below it, by the rules of the platform. */
export function pathWithin(
  root: string,
  folder: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (!root || !folder) return false;
  const path = platform === "win32" ? win32 : posix;
  const fold = (text: string) =>
    platform === "win32" ? path.resolve(text).toLowerCase() : path.resolve(text);
  const way = path.relative(fold(root), fold(folder));
  return !path.isAbsolute(way) && way !== ".." && !way.startsWith(`..${path.sep}`);
}

/** The innermost of the roots around a folder; the first one listed among equals. */
export function closestRoot(
  roots: string[],
  folder: string,
  platform?: NodeJS.Platform,
): string | undefined {
  return roots
    .filter((root) => pathWithin(root, folder, platform))
    .reduce<string | undefined>(
      (best, root) => (best === undefined || root.length > best.length ? root : best),
      undefined,
    );
}

/**
 * A folder by its own name, without links, and where the system ignores case in the letters that it
 * was made with; as it stands when it cannot be looked up.
 */
export function realPath(folder: string): string {
  try {
    const path = realpathSync.native(folder);
    // A drive that leads to a server keeps its letter: some programs start in no such folder.
    if (!path.startsWith("\\\\")) return path;
    return realpathSync(folder).replace(/^[a-z](?=:)/, (letter) => letter.toUpperCase());
  } catch {
    return resolve(folder);
  }
}
