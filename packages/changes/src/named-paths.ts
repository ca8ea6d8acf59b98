import { pathBaseName } from "@quillmere/schema/paths.ts";

export interface PlacedFile {
  path: string;
  /** The folders from which commands name their files. */
  starts: readonly string[];
}

/** Up to the last thing that only the shell knows, or that leads to a folder above. */
const UNKNOWN_START = /^(?:.*\$\{?\w+\}?\/?|~\/|(?:\.{1,2}\/)+)/;
const OPTION = /^--?[\w-]+=/;
const WILDCARDS = /\*\*\/|\*+|\?|\{[^{}]*\}|[\\^$.+()[\]|{}]/g;
const BETWEEN_NAMES = /[^\p{L}\p{N}_.-]+/u;
/** With more of them it is no pattern for files, and would take long to compare. */
const MOST_STARS = 4;

/** Whether a word of a text names this very file. */
export function namesFile(word: string, file: PlacedFile, text: string): boolean {
  const place = placeOf(word);
  if (place === "" || !`/${file.path}`.endsWith(`/${place}`)) return false;
  return canStart(file.path.slice(0, -place.length - 1), file, text);
}

/** Whether a word names a file, a folder around it below `root`, or a pattern that it fits. */
export function coversFile(
  word: string,
  file: PlacedFile & { root: string },
  text: string,
): boolean {
  const place = placeOf(word);
  if (place === "" || place === "." || place.split("*").length > MOST_STARS + 1) return false;
  const pattern = new RegExp(`(?<=^|/)${place.replace(WILDCARDS, asPattern)}(?=/|$)`, "g");
  return Array.from(file.path.matchAll(pattern)).some(({ index, 0: found }) => {
    const isBelow = index + found.length > file.root.length;
    return isBelow && canStart(file.path.slice(0, Math.max(0, index - 1)), file, text);
  });
}

function placeOf(word: string): string {
  return word
    .replace(OPTION, "")
    .replace(UNKNOWN_START, "")
    .replace(/^\/|\/+$/g, "");
}

/** Files of many folders have the same names: one further down counts where its folder is named, too. */
function canStart(folder: string, { starts }: PlacedFile, text: string): boolean {
  if (folder === "" || starts.includes(folder)) return true;
  return text.split(BETWEEN_NAMES).includes(pathBaseName(folder) ?? folder);
}

function asPattern(wildcard: string): string {
  if (wildcard === "**/") return "(?:.*/)?";
  if (wildcard.startsWith("*")) return "[^/]*";
  if (wildcard === "?") return "[^/]";
  if (!wildcard.startsWith("{") || wildcard === "{") return `\\${wildcard}`;
  const choices = wildcard.slice(1, -1).split(",");
  return `(?:${choices.map((one) => one.replace(WILDCARDS, asPattern)).join("|")})`;
}
