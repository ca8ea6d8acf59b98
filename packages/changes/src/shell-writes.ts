import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { isAbsolutePath, isWindowsAbsolutePath, joinPath } from "@quillmere/schema/paths.ts";
import { capturedChange, type ToolUse } from "./captured-change.ts";
import { isFields, parseFields, textOf } from "./tool-input.ts";

const HEREDOC =
  /(?<!<)<<(?!<)(-?) *(?:'([A-Za-z_][\w.-]*)'|"([A-Za-z_][\w.-]*)"|([A-Za-z_][\w.-]*))/;
const CD = /(?:^|[;&|(])\s*cd(?:\s+("[^"]*"|'[^']*'|[^\s;&|)]+)|(?=\s*(?:$|[;&|)])))/g;
const WORDS = /"[^"]*"|'[^']*'|\S+/g;
const APPENDS = /(?:^|\s)>>/;
/** "2>" and "&>" send other output than the text. */
const SENDS_TO = /(?<![>&]|(?:^|\s)\d)>(?!>)\s*("[^"]*"|'[^']*'|[^\s<>;&|]+)/;
const REDIRECTS = /\d?>+\s*\S+/g;

/** A folder that the command names by a variable, "~" or "-". */
const UNKNOWN = Symbol("unknown folder");
type Folder = string | typeof UNKNOWN | undefined;

interface Write {
  path: string;
  text: string;
  isClosed: boolean;
}

/**
 * Files that a shell call wrote with `cat` or `tee` and a heredoc, the one form whose result stands
 * whole in the command. All else that a command may do to files is left alone.
 */
export function shellFileChanges(block: ToolUse, agent?: string): FileChange[] {
  const writes = heredocWrites(commandOf(block.input));
  return writes.map(({ path, text, isClosed }, index) =>
    capturedChange(
      {
        path,
        kind: "written",
        toolUseId: writes.length === 1 ? block.toolUseId : `${block.toolUseId}#${index}`,
        toolName: block.name,
        agent,
      },
      { new: text },
      !isClosed || block.truncated === true,
    ),
  );
}

/**
 * The folder that a command leaves the shell in: as seen from where it began, unless `start` says
 * where that was. Nothing when it stays there, or goes where only the shell knows.
 */
export function shellFolder(command: string, start?: string): string | undefined {
  let folder: Folder = start;
  for (const line of command.split("\n")) folder = folderAfter(line, folder);
  return folder === UNKNOWN ? start : folder;
}

function commandOf(input: unknown): string {
  const fields = typeof input === "string" ? parseFields(input) : input;
  return (isFields(fields) && textOf(fields.command)) || "";
}

function heredocWrites(command: string): Write[] {
  if (!command.includes("<<")) return [];
  let folder: Folder;
  return shellLines(command).flatMap(({ line, heredoc }) => {
    folder = folderAfter(line.slice(0, heredoc?.at), folder);
    if (!heredoc) return [];
    const { operator, text, isClosed } = heredoc;
    const path = resolve(target(line.replace(operator, " ")), folder);
    return path ? [{ path, text, isClosed }] : [];
  });
}

/** A line of a command, and the text that it is given in those after it. */
interface ShellLine {
  line: string;
  heredoc?: { at: number; operator: string; text: string; isClosed: boolean };
}

export function shellLines(command: string): ShellLine[] {
  const lines = command.split("\n");
  const found: ShellLine[] = [];
  for (let next = 0; next < lines.length; next++) {
    const line = lines[next] ?? "";
    const heredoc = HEREDOC.exec(line);
    if (!heredoc) {
      found.push({ line });
      continue;
    }
    const [operator, dash, ...tags] = heredoc;
    const tag = tags.find((one) => one !== undefined);
    const body: string[] = [];
    let isClosed = false;
    while (!isClosed && ++next < lines.length) {
      const text = dash ? lines[next]?.replace(/^\t+/, "") : lines[next];
      isClosed = text === tag;
      if (!isClosed) body.push(`${text}\n`);
    }
    const text = isClosed ? body.join("") : "";
    found.push({ line, heredoc: { at: heredoc.index, operator, text, isClosed } });
  }
  return found;
}

/** The folder that the commands of a line leave the shell in. */
function folderAfter(commands: string, start: Folder): Folder {
  let folder = start;
  for (const [, word = ""] of commands.matchAll(CD)) {
    const path = knowable(word);
    folder = path && !/^[-~]/.test(path) ? (resolve(path, folder) ?? UNKNOWN) : UNKNOWN;
  }
  return folder;
}

/** The file that a line with a heredoc writes over. */
function target(line: string): string | undefined {
  for (const stage of line.split(/&&|\|\||[;|]/)) {
    const [program, ...words] = stage.replace(REDIRECTS, " ").match(WORDS) ?? [];
    if (program === "cat") {
      if (APPENDS.test(stage)) return undefined;
      const [, path] = SENDS_TO.exec(stage) ?? [];
      if (path) return knowable(path);
    }
    if (program === "tee") {
      if (words.includes("-a") || words.includes("--append")) return undefined;
      return knowable(words.find((word) => !word.startsWith("-")) ?? "");
    }
  }
  return undefined;
}

/** Text in one pair of quotes or none, when the path it stands for can be told from it. */
function knowable(word: string): string | undefined {
  const path = /^(["']).*\1$/s.test(word) ? word.slice(1, -1) : word;
  const isPlain = path !== "" && !/[$`*?[\]{}]|\\$/.test(path);
  return isPlain && !path.startsWith("/dev/") ? path : undefined;
}

function resolve(path: string | undefined, folder: Folder): string | undefined {
  if (path === undefined || isAbsolutePath(path) || path.startsWith("~/")) return path;
  if (folder === UNKNOWN) return undefined;
  if (folder === undefined) return path;
  if (isWindowsAbsolutePath(folder)) return joinPath(folder, path);
  return `${folder.replace(/(?<!\/)\/+$/, "")}/${path.replace(/^\.\//, "")}`;
}
