/**
 * Paths that one machine reported and another reads. The shape of a path decides which rules hold,
 * never the platform this runs on. For folders of this computer use the system's own rules.
 */

const WINDOWS_DRIVE = /^[A-Za-z]:[\\/]/;
const PLAIN = /^[ -~]*$/;
const WINDOWS_SHARE = /^\\\\([^\\/]+)[\\/]([^\\/]+)/;

export interface AbsolutePath {
  /** Both slashes separate, and names compare without regard to case. */
  windows: boolean;
  /** "C:", "//server/share", or "" for a POSIX path. */
  root: string;
  parts: string[];
}

export function isWindowsAbsolutePath(path: string): boolean {
  return WINDOWS_DRIVE.test(path) || WINDOWS_SHARE.test(path);
}

export function isAbsolutePath(path: string): boolean {
  return path.startsWith("/") || isWindowsAbsolutePath(path);
}

export function splitAbsolutePath(path: string): AbsolutePath | undefined {
  if (WINDOWS_DRIVE.test(path)) {
    const root = path.slice(0, 2).toUpperCase();
    return { windows: true, root, parts: collapsed(namesOf(path.slice(2), true), true) };
  }
  const share = WINDOWS_SHARE.exec(path);
  if (share) {
    const below = path.slice(share[0].length);
    const root = `//${share[1]}/${share[2]}`;
    return { windows: true, root, parts: collapsed(namesOf(below, true), true) };
  }
  if (!path.startsWith("/")) return undefined;
  return { windows: false, root: "", parts: collapsed(namesOf(path, false), true) };
}

/** `path` as seen from the folder `base`; none for `base` itself, its parents and other roots. */
export function relativePath(path: string, base: string): string | undefined {
  const target = splitAbsolutePath(path);
  const from = splitAbsolutePath(base);
  if (!target || !from || target.windows !== from.windows) return undefined;

  const comparable = target.windows ? windowsName : posixName;
  if (comparable(target.root) !== comparable(from.root)) return undefined;

  const firstOwn = target.parts.findIndex((name, index) => {
    const other = from.parts[index];
    return other === undefined || comparable(name) !== comparable(other);
  });
  if (firstOwn === -1) return undefined;
  const up = from.parts.slice(firstOwn).map(() => "..");
  return [...up, ...target.parts.slice(firstOwn).map(posixName)].join("/");
}

/** `path` relative to `base`, when it lies strictly inside it. */
export function pathInside(path: string, base: string | null | undefined): string | undefined {
  if (!base) return undefined;
  const relative = relativePath(path, base);
  return relative === ".." || relative?.startsWith("../") ? undefined : relative;
}

/** A relative path in the one shape that teammates share. */
export function canonicalRelativePath(path: string): string {
  return collapsed(namesOf(path, true), false).map(posixName).join("/");
}

export function joinPath(root: string, rel: string): string {
  const folder = withoutTrailingSlashes(root.replaceAll("\\", "/"));
  return `${folder}/${rel.replaceAll("\\", "/").replace(/^(?:\.\/)+/, "")}`;
}

/** The last name of a path, such as the repository's folder in a working directory. */
export function pathBaseName(path: string): string | undefined {
  const isWindows = isWindowsAbsolutePath(path) || (!path.startsWith("/") && path.includes("\\"));
  return namesOf(path, isWindows).at(-1);
}

function namesOf(path: string, windows: boolean): string[] {
  return path.split(windows ? /[\\/]/ : "/").filter((name) => name !== "" && name !== ".");
}

/** Resolves "..": above an absolute path's root is the root, a relative path keeps the excess. */
function collapsed(names: string[], absolute: boolean): string[] {
  const kept: string[] = [];
  for (const name of names) {
    if (name !== "..") kept.push(name);
    else if (kept.length > 0 && kept.at(-1) !== "..") kept.pop();
    else if (!absolute) kept.push(name);
  }
  return kept;
}

/** macOS reports decomposed names, other systems composed ones. Nearly all are plain: a look is quicker. */
function posixName(name: string): string {
  return PLAIN.test(name) ? name : name.normalize("NFC");
}

function windowsName(name: string): string {
  return posixName(name).toLowerCase();
}

/** A pattern would take quadratic time on a long run of slashes inside the text. */
function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === "/") end -= 1;
  return path.slice(0, end);
}
