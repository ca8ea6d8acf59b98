/** Up to the last thing that only the shell knows, or that leads to a folder above. */
const UNKNOWN_START = /^(?:.*\$\{?\w+\}?\/?|~\/|(?:\.{1,2}\/)+)/;
const OPTION = /^--?[\w-]+=/;
const WILDCARDS = /\*\*\/|\*+|\?|\{[^{}]*\}|[\\^$.+()[\]|{}]/g;

/** With more of them it is no pattern for files, and would take long to compare. */
const MOST_STARS = 4;

/** Whether a word of a command names this very file. */
export function namesFile(word: string, path: string): boolean {
  const place = placeOf(word);
  return place !== "" && `/${path}`.endsWith(`/${place.replace(/^\//, "")}`);
}

/** Whether a word names a file, a folder around it below `root`, or a pattern that it fits. */
export function coversFile(word: string, path: string, root: string): boolean {
  const place = placeOf(word);
  if (place === "" || place === "." || place.split("*").length > MOST_STARS + 1) return false;
  const pattern = new RegExp(
    `(?<=^|/)${place.replace(/^\//, "").replace(WILDCARDS, asPattern)}(?=/|$)`,
    "g",
  );
  return Array.from(path.matchAll(pattern)).some(
    ({ index, 0: found }) => index + found.length > root.length,
  );
}

function placeOf(word: string): string {
  return word.replace(OPTION, "").replace(UNKNOWN_START, "").replace(/\/+$/, "");
}

function asPattern(wildcard: string): string {
  if (wildcard === "**/") return "(?:.*/)?";
  if (wildcard.startsWith("*")) return "[^/]*";
  if (wildcard === "?") return "[^/]";
  if (!wildcard.startsWith("{") || wildcard === "{") return `\\${wildcard}`;
  const choices = wildcard.slice(1, -1).split(",");
  return `(?:${choices.map((one) => one.replace(WILDCARDS, asPattern)).join("|")})`;
}
