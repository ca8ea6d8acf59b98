import {
  canonicalRelativePath,
  isAbsolutePath,
  joinPath,
  pathInside,
  splitAbsolutePath,
} from "@quillmere/schema/paths.ts";

/** A path as a reader sees it. */
export interface DisplayPath {
  text: string;
  /** The longer form, for a tooltip; the same text when there is nothing to add. */
  full: string;
}

/** Stands in a captured path for a name that capture took out. */
const REDACTED = /^\[REDACTED(?:_[A-Z0-9_]+)?\]$/;

/** The path relative to the session's folder `root`, else to the home folder, else whole. */
export function displayPath(path: string, root?: string | null): DisplayPath {
  if (path === "") return same(path);
  if (isAbsolutePath(path)) return fromAbsolute(path, root);
  if (path === "~" || path.startsWith("~/")) {
    return same(underHome(splitAbsolutePath(path.slice(1) || "/")?.parts ?? []));
  }
  const names = canonicalRelativePath(path).split("/");
  if (names[0] !== "..") return same(joined(names) || path);
  return root && isAbsolutePath(root)
    ? fromAbsolute(joinPath(root, names.join("/")))
    : aboveUnknown(names.filter((name) => name !== ".."));
}

function fromAbsolute(path: string, root?: string | null): DisplayPath {
  const inside = pathInside(path, root);
  if (inside !== undefined) return same(joined(inside.split("/")));
  const { root: drive, parts, windows } = splitAbsolutePath(path) ?? { root: "", parts: [path] };
  const whole = `${drive}/${joined(parts)}`;
  const [homes = "", person = "", ...names] = parts;
  const isHome = windows ? homes.toLowerCase() === "users" : homes === "Users" || homes === "home";
  if (!isHome || names.length === 0) return same(whole);
  const text = underHome(names);
  return { text, full: REDACTED.test(person) ? text : whole };
}

/** A file somewhere above a folder that nobody knows. */
function aboveUnknown(names: readonly string[]): DisplayPath {
  const text = names.findLast((name) => !REDACTED.test(name)) ?? "…";
  return { text, full: names.length > 1 ? `…/${joined(names)}` : text };
}

const same = (text: string): DisplayPath => ({ text, full: text });

const underHome = (names: readonly string[]) => joined(["~", ...names]);

/** Names that were taken out read "…", several in a row as one. */
function joined(names: readonly string[]): string {
  return names
    .map((name) => (REDACTED.test(name) ? "…" : name))
    .filter((name, index, all) => name !== "…" || all[index - 1] !== "…")
    .join("/");
}
