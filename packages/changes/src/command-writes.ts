import { pathBaseName } from "@quillmere/schema/paths.ts";
import { canAuthor } from "./acting-call.ts";
import { coversFile } from "./named-paths.ts";
import { linesOfProgram } from "./program-writes.ts";
import { scriptWrites, tellsOfWriting } from "./script-writes.ts";
import { shellCommandText } from "./shell-command.ts";

/** A call that ended, and what it printed. */
export interface EndedCall {
  tool: string;
  input: unknown;
  output: string;
}

export interface WrittenFile {
  path: string;
  /** The top of its worktree. */
  root: string;
  text?: string;
  /** Another repository stands there: git commands move it to another commit. */
  isSubmodule?: boolean;
}

/** A file that the same agent wrote, and may have run. */
export interface OwnScript {
  path: string;
  text: string;
}

export type LinesOfCall = (
  file: WrittenFile,
  lines: readonly string[],
  scripts?: readonly OwnScript[],
) => readonly string[];

/** What is handed to xargs belongs to the files of the command before it. */
const WORDS = /(?:"(?:[^"\\]|\\.)*"|'[^']*'|\\.|[^\s;&|"'\\])+|\|\s*xargs(?!\S)|&&|\|\||[;|&\n]/g;
const ENDS = /^(?:[;|&\n]|&&|\|\|)$/;
const QUOTES = /["'\\]/g;

/** Files that nobody writes by hand. */
const MADE =
  /(?:^|[/.])(?:go\.sum|lockb?|npm-shrinkwrap\.json|package-lock\.json|pnpm-lock\.yaml|snap)$/;
const MARKED_AS_MADE =
  /^\W{1,6}[^"'`\n]*(?:@generated|\bauto-?generated|\bdo not edit\b|\bgenerated (?:by|from)\b)/im;
const HEAD_LENGTH = 500;

/**
 * Finds those of a file's changed lines that a call is known to have written. That it ran when the
 * file changed says too little: a person may save what they write meanwhile.
 */
export function linesOfCall({ tool, input, output }: EndedCall): LinesOfCall {
  const command = shellCommandText(input);
  const parts = partsOf(command ?? "");
  const isAuthor = canAuthor(tool, input);
  const writing = parts.filter((words) => canAuthor(tool, { command: words.join(" ") }));
  return (file, lines, scripts = []) => {
    if (file.isSubmodule) return movesSubmodule(parts.flat(), file) ? lines : [];
    if (!isAuthor) return [];
    if (isMade(file) || tellsOfWriting(output, file.path)) return lines;
    if (!command) return JSON.stringify(input ?? "").includes(file.path) ? lines : [];
    const run = scripts.filter(({ path }) => command.includes(pathBaseName(path) ?? path));
    const texts = [command, ...run.map(({ text }) => text)];
    if (texts.some((text) => scriptWrites(text, file.path))) return lines;
    const own = new Set(writing.flatMap((words) => linesOfProgram(words, file, lines)));
    return lines.filter((line) => own.has(line));
  };
}

function isMade({ path, text = "" }: WrittenFile): boolean {
  return MADE.test(path) || MARKED_AS_MADE.test(text.slice(0, HEAD_LENGTH));
}

function movesSubmodule(words: readonly string[], { path, root }: WrittenFile): boolean {
  const isNamed = words.some((word) => word === "submodule" || coversFile(word, path, root));
  return isNamed && words.includes("git");
}

/** The words of each command that a shell runs. */
function partsOf(command: string): string[][] {
  const parts: string[][] = [[]];
  for (const [word] of command.matchAll(WORDS)) {
    if (ENDS.test(word)) parts.push([]);
    else if (word.startsWith("|")) parts.at(-1)?.push("|", "xargs");
    else parts.at(-1)?.push(word.replace(QUOTES, "").replace(/\s+/g, "_"));
  }
  return parts.filter((words) => words.length > 0);
}
