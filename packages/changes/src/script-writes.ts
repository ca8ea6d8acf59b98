import { pathBaseName } from "@quillmere/schema/paths.ts";
import { namesFile, type PlacedFile } from "./named-paths.ts";

/** Stands for the file in a text that names it. */
const FILE = "\0";
/** The folders before a name, if any, and what a longer name would have there. */
const FOLDERS = /[^\s"'`,()=<>]*\/$/;
const MOST_FOLDERS = 500;
/** Of variables that hold the file's name. */
const MOST_NAMES = 20;
const MOST_CHARACTERS = 200_000;
const NAMED = `["'\`]?(?<![\\w.-])${FILE}(?![\\w.-]*\\w)`;

const SAYS_IT_WROTE = new RegExp(
  `(?<!\\w)(?:wrote|writ(?:ing|ten)|creat(?:ed?|ing)|(?:re)?generat(?:ed?|ing)|updat(?:ed?|ing)|sav(?:ed|ing)|→)(?::| to)?(?: (?:a|file|new|the))*[^\\S\\n]+${NAMED}`,
  "i",
);
/** What git has already is somebody's work, wherever it is written to. */
const BRINGS = /(?<!\S)git (?:cat-file|show)(?!\S)[^;&|\n]*/g;
/** A patch of git names its side first. */
const PATCHED = /^\+\+\+ b\//gm;

const TAKES = /\bargv\b|\$[1-9@*]/i;
const WRITES_ANY = /\bwrite|(?<![-=])>\s*"?\$|\bsed -i/;
const WRITES = /\bwrite/;
const STRINGS = /"[^"\n]*"|'[^'\n]*'|`[^`]*`/g;
const TELLING = /[\p{L}\p{N}]{5,}/gu;

/** Whether a program's output tells that it wrote a file. */
export function tellsOfWriting(output: string, file: PlacedFile): boolean {
  return SAYS_IT_WROTE.test(withFile(output, file));
}

/** Whether a text in any language, such as a script, writes a file that it names. */
export function scriptWrites(script: string, written: PlacedFile): boolean {
  const text = withFile(script.replace(BRINGS, "").replace(PATCHED, "+++ "), written);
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
  const argument = `\\(\\s*(?:[\\w.]+\\((?:[^()\\n]*,)?\\s*)?${file}`;
  return [
    `(?:(?<![=-])>|\\btee(?: -a)?|(?<!\\S)-[oO]|--?\\w{0,20}out[\\w-]{0,20}[= ]|\\b(?:out|OUT)\\w{0,20}["']?\\s*[:=]|\\+\\+\\+)\\s*["']?${file}`,
    `(?:write|append|output|save|dump)\\w{0,20}${argument}`,
    `\\bopen${argument}["'\`)]*,\\s*(?:mode=)?["'][wax]`,
    `${file}["'\`)]*\\.(?:write|open\\(["'][wax])`,
  ].some((pattern) => new RegExp(pattern).test(text));
}

/** Whether a script writes what it is given, and a command gives it the file. */
export function writesGiven(script: string, command: string, file: PlacedFile): boolean {
  const isGiven = new RegExp(`\\s${NAMED}`).test(withFile(command, file));
  return isGiven && TAKES.test(script) && WRITES_ANY.test(script);
}

/**
 * Lines of a file that a script changed together with others, without a name of any: it put a word
 * there that the file had not.
 */
export function linesOfScript(
  script: string,
  { before }: { before?: string },
  lines: readonly string[],
): readonly string[] {
  if (!before || !WRITES.test(script)) return [];
  const words = script.match(STRINGS)?.flatMap((text) => text.match(TELLING) ?? []) ?? [];
  return lines.filter((line) =>
    words.some((word) => line.includes(word) && !before.includes(word)),
  );
}

/** With a sign in each place that names the file. */
function withFile(text: string, file: PlacedFile): string {
  const name = pathBaseName(file.path) ?? file.path;
  const pieces = text.slice(0, MOST_CHARACTERS).split(name);
  const last = pieces.pop() ?? "";
  const before = pieces.map((piece) => {
    const [folders = ""] = FOLDERS.exec(piece.slice(-MOST_FOLDERS)) ?? [];
    const isFile = namesFile(folders + name, file, text);
    return isFile ? piece.slice(0, piece.length - folders.length) + FILE : piece + name;
  });
  return before.join("") + last;
}
