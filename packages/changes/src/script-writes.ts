import { pathBaseName } from "@quillmere/schema/paths.ts";
import { namesFile, type PlacedFile } from "./named-paths.ts";

/**
 * Commands hand their work to scripts in any language. This tells whether a text writes a file that it
 * names, by the few forms in which languages say so, or whether a program's output says that it did.
 * `open("tides.txt", "w")` writes the file, and `open("tides.txt")` does not.
 */

/** Stands for the file in a text that names it. */
const FILE = "\0";
/** The folders before a name, if any. */
const FOLDERS = /[^\s"'`,()=<>]*\/$/;
const MOST_FOLDERS = 200;
/** The most variables that are followed as names of one file. */
const MOST_NAMES = 20;
export const MOST_CHARACTERS = 200_000;
/** PowerShell's. A value may stand after each option before the file. */
const CMDLETS = "(?:(?:add|set)-content|new-item|out-file)(?:\\s+-\\w+(?:\\s+\\w+)?){0,9}\\s+";
const NAMED = `["'\`]?(?<![\\w.-])${FILE}(?![\\w.-]*\\w)`;

/** Not "updated": servers that run for long say so of what a person saved. */
const SAYS_IT_WROTE = new RegExp(
  `(?<!\\w)(?:wrote|writ(?:ing|ten)|creat(?:ed?|ing)|(?:re)?generat(?:ed?|ing)|sav(?:ed|ing)|→)(?::| to)?(?: (?:a|file|new|the))*[^\\S\\n]+${NAMED}`,
  "i",
);
/** What git has already is somebody's work, wherever it is written to. */
const BRINGS = /(?<!\S)git (?:cat-file|show)(?!\S)[^;&|\n]*/g;

/** Whether a program's output tells that it wrote a file. */
export function tellsOfWriting(output: string, file: PlacedFile): boolean {
  return SAYS_IT_WROTE.test(withFile(output.replaceAll("\\", "/"), file));
}

/** Whether a text in any language, such as a command or a script, writes a file that it names. */
export function scriptWrites(script: string, written: PlacedFile): boolean {
  const text = withFile(script, written);
  if (!text.includes(FILE)) return false;
  const variables = text.matchAll(
    new RegExp(`(?<!\\w)(\\w+)(?:: \\w+)? ?= ?[^=\\n;]*${NAMED}`, "g"),
  );
  const names = Array.from(
    [...variables].slice(0, MOST_NAMES),
    ([, name]) => `\\$?\\{?\\b${name}\\b`,
  );
  const file = `(?:${[NAMED, ...names].join("|")})`;
  // The file may stand within one more call, such as one that joins paths.
  const argument = `\\(\\s*(?:(?:new )?[\\w.]+\\((?:[^()\\n]*,)?\\s*)?${file}`;
  return [
    `(?:(?<![=-])>|\\btee(?: -a)?|(?<!\\S)-[oO]|--?\\w{0,20}out[\\w-]{0,20}[= ])\\s*["']?${file}`,
    `\\b${CMDLETS}["']?${file}`,
    `(?:write|append|output|save|dump)\\w{0,20}${argument}`,
    `\\bopen${argument}["'\`)]*,\\s*(?:mode=)?["'][wax]`,
    `${file}["'\`)]*\\.(?:write|open\\(["'][wax])`,
  ].some((pattern) => new RegExp(pattern, "i").test(text));
}

/** The script with one sign in each place that names the file. */
function withFile(whole: string, file: PlacedFile): string {
  const text = whole.slice(0, MOST_CHARACTERS).replace(BRINGS, "");
  const name = pathBaseName(file.path) ?? file.path;
  const isFile = namesFile(text, file);
  const pieces = text.split(name);
  const last = pieces.pop() ?? "";
  const before = pieces.map((piece) => {
    const [folders = ""] = FOLDERS.exec(piece.slice(-MOST_FOLDERS)) ?? [];
    return isFile(folders + name)
      ? piece.slice(0, piece.length - folders.length) + FILE
      : piece + name;
  });
  return before.join("") + last;
}
