import { pathBaseName } from "@quillmere/schema/paths.ts";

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

const WRITES = /\bwrite/;
const STRINGS = /"[^"\n]*"|'[^'\n]*'|`[^`]*`/g;
const TELLING = /[\p{L}\p{N}]{5,}/gu;

/** Whether a program's output tells that it wrote a file. */
export function tellsOfWriting(output: string, path: string): boolean {
  return SAYS_IT_WROTE.test(withFile(output, path));
}

/** Whether a text in any language, such as a script, writes a file that it names. */
export function scriptWrites(script: string, path: string): boolean {
  if (!script.includes(pathBaseName(path) ?? path)) return false;
  const text = withFile(script.replace(BRINGS, ""), path);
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

function withFile(text: string, path: string): string {
  const pieces = text.slice(0, MOST_CHARACTERS).split(pathBaseName(path) ?? path);
  const last = pieces.pop() ?? "";
  const before = pieces.map((piece) => {
    return piece.slice(0, -MOST_FOLDERS) + piece.slice(-MOST_FOLDERS).replace(FOLDERS, "");
  });
  return [...before, last].join(FILE);
}
