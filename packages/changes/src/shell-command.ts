import { isFields, parseFields, textOf } from "./tool-input.ts";

const SHELL = /^(?:\/(?:.*\/)?)?(?:sh|bash|zsh)$/;
const COMMAND_FLAGS = /^-[A-Za-z]*c$/;
const COMMITS = /\bgit commit(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^;&|\n"'])*/g;

/** The command that a shell call ran, as it was typed. */
export function shellCommandText(input: unknown): string | undefined {
  const fields = typeof input === "string" ? parseFields(input) : input;
  if (!isFields(fields)) return undefined;
  const command = fields.command ?? fields.cmd;
  if (typeof command === "string") return command.trim() || undefined;
  if (!Array.isArray(command) || command.length === 0) return undefined;
  const words = command.flatMap((word: unknown) => textOf(word) ?? []);
  if (words.length !== command.length) return undefined;
  const [shell = "", flags = "", script = ""] = words;
  const isScript = words.length === 3 && SHELL.test(shell) && COMMAND_FLAGS.test(flags);
  return isScript && script.trim() !== "" ? script.trim() : words.join(" ");
}

/** The same without commits: their messages only speak of files. */
export function workingCommandText(input: unknown): string | undefined {
  return shellCommandText(input)?.replace(COMMITS, "");
}
