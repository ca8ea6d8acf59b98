import { isWindowsAbsolutePath, pathBaseName } from "@quillmere/schema/paths.ts";

export interface PlacedFile {
  path: string;
  /** The top of its worktree. */
  root: string;
  /** The folders from which commands name their files. */
  starts: readonly string[];
}

/** Up to the last thing that only the shell knows, or that leads to a folder above. */
const UNKNOWN_START = /^(?:.*\$\{?\w+\}?\/?|~\/|(?:\.{1,2}\/)+)/;
const OPTION = /^--?[\w-]+=/;
const DRIVE = /^([A-Za-z]):(?=\/)/;
/** In a script's strings it stands twice. Before all else it escapes. */
const BEFORE_NAME = /\\{1,2}(?=[\p{L}\p{N}_.$*-])/gu;
const ENDS = /^\/|\/+$/g;
/** From the first one to the last: what stands around them is compared. */
const WILDCARDS = /[*?{].*[*?}]|[*?]/;
const BETWEEN_NAMES = /[^\p{L}\p{N}_.-]+/u;

/** A file as shells name it: Git's on Windows says "/c/code" for "C:\code". */
export function inShellNames<File extends PlacedFile>(file: File): File {
  if (!isWindowsAbsolutePath(file.path)) return file;
  const { path, root, starts } = file;
  return { ...file, path: shellName(path), root: shellName(root), starts: starts.map(shellName) };
}

/** A text that names files as PowerShell does, which also takes slashes: "src\\a.ts" is "src/a.ts". */
export function withSlashes(text: string): string {
  return text.replace(BEFORE_NAME, "/");
}

function shellName(path: string): string {
  return withoutColon(path.replaceAll("\\", "/"));
}

function withoutColon(path: string): string {
  return path.replace(DRIVE, (_, drive: string) => `/${drive.toLowerCase()}`);
}

/** Tells whether a word of a text stands for a file, for a folder around it, or for a pattern that it fits. */
export function namesFile(text: string, { path, root, starts }: PlacedFile) {
  let names: ReadonlySet<string> | undefined;
  // Files of many folders have the same names: one further down counts where its folder is named, too.
  const canStart = (folder: string) => {
    if (folder === "" || starts.includes(folder)) return true;
    names ??= new Set(text.split(BETWEEN_NAMES));
    return names.has(pathBaseName(folder) ?? folder);
  };
  return (word: string): boolean => {
    const whole = withoutColon(word.replace(OPTION, ""));
    const place = whole.replace(UNKNOWN_START, "").replace(ENDS, "");
    const [start = "", end] = place.split(WILDCARDS);
    if (place === "" || (end !== undefined && !path.endsWith(end))) return false;
    const isEnd = (at: number) => end !== undefined || at === path.length || path[at] === "/";
    for (let at = path.indexOf(`/${start}`); at >= 0; at = path.indexOf(`/${start}`, at + 1)) {
      const after = at + 1 + start.length;
      if (after > root.length && isEnd(after) && canStart(path.slice(0, at))) return true;
    }
    return false;
  };
}
