import { stripVTControlCharacters } from "node:util";

const ERROR_CLASS = /^(?:\w*Error):\s*/;
const STACK_FRAME = /^\s+at /;

/** A line that a command printed, as a person may see it: without colours and trailing space. */
export function setupLine(line: string): string {
  return stripVTControlCharacters(line).replaceAll("\r", "").trimEnd();
}

/** Why a command failed: its last line that is no stack frame, without an error class. */
export function cliFailure(stderr: string, status: number | null): string {
  const reason = stderr
    .split("\n")
    .map(setupLine)
    .findLast((line) => line.trim() !== "" && !STACK_FRAME.test(line))
    ?.replace(ERROR_CLASS, "")
    .trim();
  return reason || `The quillmere command stopped (exit ${status ?? "unknown"}).`;
}
