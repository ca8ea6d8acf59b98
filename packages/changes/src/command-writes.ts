import { pathBaseName } from "@quillmere/schema/paths.ts";
import { canAuthor } from "./acting-call.ts";
import { coversFile } from "./named-paths.ts";
import { linesOfProgram, type WrittenFile } from "./program-writes.ts";
import { linesOfScript, scriptWrites, tellsOfWriting, writesGiven } from "./script-writes.ts";
import { shellCommandText } from "./shell-command.ts";

/** A call that ended, and what it printed. */
export interface EndedCall {
  tool: string;
  input: unknown;
  output: string;
}

/** Where a submodule stands, it is git commands that bring it to another commit. */
export type CommandFile = WrittenFile & { isSubmodule?: boolean };

/** A file that the same agent wrote, and may have run. */
export interface OwnScript {
  path: string;
  text: string;
}

export type LinesOfCall = (
  file: CommandFile,
  lines: readonly string[],
  scripts?: readonly OwnScript[],
) => readonly string[];

/** What is handed to xargs belongs to the files of the command before it. */
const WORDS = /(?:"(?:[^"\\]|\\.)*"|'[^']*'|\\.|[^\s;&|"'\\])+|\|\s*xargs(?!\S)|&&|\|\||[;|&\n]/g;
const ENDS = /^(?:[;|&\n]|&&|\|\|)$/;
/** A text that a command is given in its lines. */
const HEREDOC = /<<-?\s*["']?(\w+)["']?([^\n]*)\n[\s\S]*?\n\s*\1(?=\n|$)/g;
const SETS = /(?<![^\s;&])([A-Za-z_]\w*)=["']?([^\s"'$`;&|]{1,300})/g;
const VARIABLE = /\$\{?([A-Za-z_]\w*)\}?/g;
const QUOTES = /["'\\]/g;

/** Tests write these by themselves. */
const SNAPSHOT = /\.snap$/;
const TESTS = /test|jest/;
/** How generators mark files that nobody writes by hand. */
const MARKED_AS_MADE =
  /^\W{1,6}[^"'`\n]*(?:@generated|\bauto-?generated|\bdo not edit\b|\bgenerated (?:by|from)\b)/im;
const HEAD_LENGTH = 500;

/**
 * Finds those of a file's changed lines that a call is known to have written. That it ran when the
 * file changed says too little: a person may save what they write meanwhile.
 */
export function linesOfCall({ tool, input, output }: EndedCall): LinesOfCall {
  const command = withValues(shellCommandText(input) ?? "");
  const parts = partsOf(command);
  const isAuthor = canAuthor(tool, input);
  const writing = parts.filter((words) => canAuthor(tool, { command: words.join(" ") }));
  return (file, lines, scripts = []) => {
    if (file.isSubmodule) return movesSubmodule(command, file) ? lines : [];
    if (SNAPSHOT.test(file.path)) return TESTS.test(command) ? lines : [];
    if (!isAuthor) return [];
    const isMade = MARKED_AS_MADE.test(file.text?.slice(0, HEAD_LENGTH) ?? "");
    if (isMade || tellsOfWriting(output, file)) return lines;
    // Tools of other makers name their files from the top, if not wholly.
    const place = file.path.slice(file.root.length + 1);
    if (!command) return JSON.stringify(input ?? "").includes(place) ? lines : [];
    const run = scripts.filter(({ path }) => command.includes(pathBaseName(path) ?? path));
    const texts = [command, ...run.map(({ text }) => text)];
    const isWritten = (text: string) =>
      scriptWrites(text, file) || writesGiven(text, command, file);
    if (texts.some(isWritten)) return lines;
    const own = new Set([
      ...texts.flatMap((text) => linesOfScript(text, file, lines)),
      ...writing.flatMap((words) => linesOfProgram(words, file, lines, command)),
    ]);
    return lines.filter((line) => own.has(line));
  };
}

function movesSubmodule(command: string, file: WrittenFile): boolean {
  const words = partsOf(command).flat();
  const isNamed = words.some((word) => word === "submodule" || coversFile(word, file, command));
  return isNamed && words.includes("git");
}

/** With the values of the variables that it sets itself. */
function withValues(command: string): string {
  const set = new Map(
    Array.from(command.matchAll(SETS), ([, name = "", value = ""]) => [name, value]),
  );
  if (set.size === 0) return command;
  return command.replace(VARIABLE, (word, name: string) => set.get(name) ?? word);
}

/** The words of each command that a shell runs. */
function partsOf(command: string): string[][] {
  const parts: string[][] = [[]];
  let isLoop = false;
  for (const [word] of command.replace(HEREDOC, "$2").matchAll(WORDS)) {
    // What is done for each of some files belongs to these.
    if (word === "for" || word === "done") isLoop = word === "for";
    if (ENDS.test(word) && !isLoop) parts.push([]);
    else if (/^\|\s*x/.test(word)) parts.at(-1)?.push("|", "xargs");
    else parts.at(-1)?.push(word.replace(QUOTES, "").replace(/\s+/g, "_"));
  }
  return parts.filter((words) => words.length > 0);
}
