import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { isWindowsAbsolutePath, pathBaseName } from "@quillmere/schema/paths.ts";
import { canAuthor } from "./acting-call.ts";
import { inShellNames, namesFile, type PlacedFile, withSlashes } from "./named-paths.ts";
import { scriptWrites, tellsOfWriting } from "./script-writes.ts";
import { workingCommandText } from "./shell-command.ts";
import { shellLines } from "./shell-writes.ts";

/**
 * A person often commits what an agent wrote, and `why` then asks which lines are the agent's. For files
 * that a command changed, this tells it by the command's words, as a reader would. After
 * `sed -i s/low/high/ tides.txt` the lines with "high" are the agent's, and not what the person typed into
 * the same file meanwhile.
 */

/** A call that ended, and what it printed. */
export interface EndedCall {
  tool: string;
  input: unknown;
  output: string;
}

type ChangedFile = PlacedFile & Pick<WorktreeFileChange, "old" | "previousPath" | "isSubmodule">;

/** A file that the same agent wrote, and may have run. */
interface OwnScript {
  path: string;
  text: string;
}

export type LinesOfCall = (
  file: ChangedFile,
  lines: readonly string[],
  scripts?: readonly OwnScript[],
) => readonly string[];

/** Commands of a shell, and their words: what stands in quotes belongs together. */
const COMMANDS = /(?:"(?:[^"\\]|\\.)*"|'[^']*'|\\.|[^;&|\n"'\\])+/g;
const WORDS = /(?:"(?:[^"\\]|\\.)*"|'[^']*'|\\.|[^\s"'\\])+/g;
const QUOTES = /["'\\]/g;

const MOVES = /^(?:cp|ln|mv|rm|(?:copy|move|remove|rename)-item)$/i;
const COPIES = /^(?:cp|copy-item)$/i;
const EDITS_IN_PLACE = /\b(?:sed|perl|ruby) [^\n;&|]{0,100}?-(?:\w*i|-in-place)/;
/** A command in a loop or behind `xargs` is told its files by another one. */
const IS_HANDED_FILES = /\b(?:do|find|xargs)\b/;

const PACKAGERS = /^(?:bun|bundle|cargo|composer|go|npm|pnpm|poetry|uv|yarn)$/;
const CHANGES_PACKAGES =
  /^(?:add|ci|get|i|install|mod|pkg|remove|require|rm|sync|uninstall|up|update|upgrade|version)$/;
const MANIFESTS =
  /(?:^|\/)(?:Cargo\.toml|Gemfile|composer\.json|go\.mod|package\.json|pyproject\.toml)$/;
const LOCKS =
  /(?:^|[/.])(?:go\.sum|lockb?|npm-shrinkwrap\.json|package-lock\.json|pnpm-lock\.yaml)$/;

const STRINGS = /"[^"\n]*"|'[^'\n]*'|`[^`]*`/g;
/** Words that are long enough to be known again. */
const TELLING = /[\p{L}\p{N}]{3,}/gu;
const RARE = /[\p{L}\p{N}]{5,}/gu;

/**
 * Finds those of a file's changed lines that a call is known to have written. That it ran when the
 * file changed says too little: a person may save what they write meanwhile.
 */
export function linesOfCall({ tool, input, output }: EndedCall): LinesOfCall {
  const text = workingCommandText(input);
  const typed = { command: text, commands: wordsOfCommands(text ?? "") };
  const slashed = text?.includes("\\") ? withSlashes(text) : undefined;
  const onWindows = slashed ? { command: slashed, commands: wordsOfCommands(slashed) } : typed;
  const isAuthor = canAuthor(tool, input);
  return (changed, lines, scripts = []) => {
    const file = inShellNames(changed);
    const isWindows = isWindowsAbsolutePath(changed.path);
    const { command, commands } = isWindows ? onWindows : typed;
    if (command === undefined) return [];
    if (file.isSubmodule) return movesSubmodule(command, commands, file) ? lines : [];
    if (!isAuthor) return [];
    const run = scripts.filter(({ path }) => command.includes(pathBaseName(path) ?? path));
    const texts = [command, ...run.map(({ text }) => (isWindows ? withSlashes(text) : text))];
    if (tellsOfWriting(output, file) || texts.some((text) => scriptWrites(text, file))) {
      return lines;
    }
    const isGiven = namesFile(command, file);
    const own = new Set([
      ...commands.flatMap((words) => linesOfProgram(words, file, lines, isGiven)),
      ...texts.flatMap((text) => linesPutBy(text, file, lines)),
    ]);
    return lines.filter((line) => own.has(line));
  };
}

function wordsOfCommands(command: string): string[][] {
  const lines = shellLines(command).map(({ line }) => line);
  const commands = lines.join("\n").match(COMMANDS) ?? [];
  return commands.map((one) => one.match(WORDS)?.map((word) => word.replace(QUOTES, "")) ?? []);
}

/** Git commands bring a submodule to another commit, in its folder or from outside. */
function movesSubmodule(command: string, commands: string[][], file: ChangedFile): boolean {
  const words = commands.flat();
  const isNamed = words.includes("submodule") || words.some(namesFile(command, file));
  return isNamed && words.includes("git");
}

/** What a program wrote that goes over the files that it is given, or over those of all packages. */
function linesOfProgram(
  words: readonly string[],
  { path, previousPath }: ChangedFile,
  lines: readonly string[],
  isGiven: (word: string) => boolean,
): readonly string[] {
  const has = (kind: RegExp) => words.some((word) => kind.test(word));
  if (has(PACKAGERS) && has(CHANGES_PACKAGES)) {
    if (LOCKS.test(path)) return lines;
    return MANIFESTS.test(path) ? linesWith(words, lines) : [];
  }
  if (has(MOVES)) {
    // Of the files that are copied only the last one is written.
    const places = has(COPIES) ? words.filter((word) => !word.startsWith("-")).slice(-1) : words;
    if (!places.some(isGiven)) return [];
    // Somebody else may have written what stood elsewhere before.
    return previousPath ? [] : lines;
  }
  const given = EDITS_IN_PLACE.test(words.join(" ")) ? words.filter(isGiven) : [];
  if (given.length === 0) return [];
  const alike = linesWith(words, lines);
  const isNamed = given.some((word) => word.endsWith(pathBaseName(path) ?? path));
  return alike.length === 0 && isNamed ? lines : alike;
}

/** Lines that hold a word of a command, such as one that it puts in the place of another. */
function linesWith(words: readonly string[], lines: readonly string[]): string[] {
  const telling = new Set(words.flatMap((word) => word.match(TELLING) ?? []));
  return lines.filter((line) => line === "" || [...telling].some((word) => line.includes(word)));
}

/**
 * Lines that a text changed in many files, without a name of any: they have a word of its strings that
 * the file had not.
 */
function linesPutBy(
  text: string,
  { old }: ChangedFile,
  lines: readonly string[],
): readonly string[] {
  const isEdit = EDITS_IN_PLACE.test(text) && IS_HANDED_FILES.test(text);
  if (!old || !(isEdit || /\bwrite/.test(text))) return [];
  const words = text.match(STRINGS)?.flatMap((string) => string.match(RARE) ?? []) ?? [];
  const fresh = [...new Set(words)].filter((word) => !old.includes(word));
  return lines.filter((line) => fresh.some((word) => line.includes(word)));
}
