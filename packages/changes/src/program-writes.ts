import { pathBaseName } from "@quillmere/schema/paths.ts";
import { coversFile, namesFile, type PlacedFile } from "./named-paths.ts";

export interface WrittenFile extends PlacedFile {
  /** The top of its worktree. */
  root: string;
  text?: string;
  before?: string;
  /** Whether it stood somewhere else before: then somebody else may have written its lines. */
  isMoved?: boolean;
}

/** What stands before the program that does the work. */
const STARTS = /^(?:\w+=.*|env|sudo|time)$/;

/** These are done in a moment with the files that they are given. */
const WRITES = /(?<!\S)(?:cp|dos2unix|ln|mv|rename|rm|truncate)(?!\S)/;
const REPLACES = /(?<!\S)(?:g?sed|perl|ruby) (?:\S+ ){0,8}?-\w*i/;
const TOUCHES = /(?<!\S)(?:chmod|touch)(?!\S)/;
/** They leave the words of a text as they are. */
const FORMATS = /(?<![a-z])(?:biome|black|fix|fmt|\w*format|gofmt|isort|lint|prettier|ruff)/;

const INSTALLS =
  /^(?:bun|bundle|cargo|composer|go|npm|pnpm|poetry|uv|yarn)(?! (?:exec|run|start|x)) /;
const MANIFESTS =
  /(?:^|\/)(?:Cargo\.toml|Gemfile|composer\.json|go\.mod|package\.json|pyproject\.toml)$/;
const LOCKS =
  /(?:^|[/.])(?:go\.sum|lockb?|npm-shrinkwrap\.json|package-lock\.json|pnpm-lock\.yaml)$/;

/** A word that is long enough to be known again. */
const TELLING = /[\p{L}\p{N}]{3,}/gu;

/** Those of a file's changed lines that a program wrote, by the words of its command in `context`. */
export function linesOfProgram(
  command: readonly string[],
  file: WrittenFile,
  lines: readonly string[],
  context: string,
): readonly string[] {
  const { path, text: content, isMoved } = file;
  const words = command.slice(command.findIndex((word) => !STARTS.test(word)));
  const text = `${words.join(" ")} `;
  const isCovered = (places: string[]) => places.some((word) => coversFile(word, file, context));
  const formatted = lines.filter((line) => line === "");

  if (WRITES.test(text)) {
    const isHere = words.at(-1) === "." && words.some((word) => isSameName(word, path));
    // Of the files that are copied only the last one is written.
    const places = words[0] === "cp" ? words.slice(-1) : words;
    if (!isHere && !isCovered(places)) return [];
    return isMoved ? formatted : lines;
  }
  if (REPLACES.test(text)) {
    const alike = linesWith(words, lines);
    if (words.some((word) => namesFile(word, file, context)))
      return alike.length > 0 ? alike : lines;
    return isCovered(words) || / (?:\.|xargs) /.test(text) ? alike : [];
  }
  if (INSTALLS.test(text)) {
    if (LOCKS.test(path)) return lines;
    if (MANIFESTS.test(path)) return linesWith(words, lines);
  }
  if (TOUCHES.test(text)) return isCovered(words) ? formatted : [];
  return FORMATS.test(text) && content && formatted.length === lines.length ? lines : [];
}

function isSameName(word: string, path: string): boolean {
  return pathBaseName(word) === pathBaseName(path);
}

/** Lines that hold a word of a command, such as one that it puts in the place of another. */
function linesWith(words: readonly string[], lines: readonly string[]): string[] {
  const telling = new Set(words.flatMap((word) => word.match(TELLING) ?? []));
  return lines.filter((line) => line === "" || [...telling].some((word) => line.includes(word)));
}
