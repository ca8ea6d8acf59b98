import { hash } from "node:crypto";
import type { PatchHunk, WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";

/** Shorter changes, such as one bracket, happen twice by chance. */
const LEAST_CHARACTERS = 12;
const MARK_LENGTH = 20;
/** Of one file. A change with more of them is known by the longest. */
const MOST_LINES = 50;
const MOST_CHARACTERS = 200;
/** What formatters add, take away or write in another way. */
const FORMATTING = /[\s'"`;,()]+/g;
/** Stands before a line that was taken away: no other begins so. */
const GONE = " ";

/** What a change did to a file, so that it is known again after a rebase or a squash. */
export interface MarkedFile {
  /** Below the top of its worktree. */
  path: string;
  /** Of the content that it left, and of the lines that it changed, wherever they stand. */
  marks: string[];
}

export function markedFile(
  { path, newBlob, patch = [] }: WorktreeFileChange,
  root: string,
): MarkedFile {
  const changed = signedLines(patch).join("\n");
  const marks =
    changed.length < LEAST_CHARACTERS ? [] : [hash("sha256", changed).slice(0, MARK_LENGTH)];
  if (newBlob) marks.push(newBlob.slice(0, MARK_LENGTH));
  return { path: relativePath(path, root) || path, marks };
}

/** The lines that a patch took away or brought, with their signs. */
export function signedLines(patch: readonly PatchHunk[]): string[] {
  return patch.flatMap((hunk) => hunk.lines.filter((line) => !line.startsWith(" ")));
}

/** A text that is the same before and after a formatter. */
export function unformatted(text: string): string {
  return text.replace(FORMATTING, "");
}

/**
 * The lines that a change brought into a file, unformatted, or the longest of them. Where it only took
 * some away, these, each behind a blank. What did neither is known by its file alone, as is a new
 * file: these have an empty line.
 */
export function changedLines({ status, old = "", new: fresh = "" }: WorktreeFileChange): string[] {
  const brought = linesOnlyIn(fresh, old);
  const changed = brought.length > 0 ? brought : linesOnlyIn(old, fresh).map((line) => GONE + line);
  return changed.length === 0 || status === "added" ? [...changed, ""] : changed;
}

/**
 * What tells who wrote one line of a change: the line itself or, where it says too little or only
 * moved, all that changed around it.
 */
export function changedLinesAt(file: WorktreeFileChange, line: number): string[] {
  const { old = "", new: fresh = "", patch } = file;
  const text = unformatted(fresh.split("\n")[line - 1] ?? "");
  if (isTelling(text) && !unformatted(old).includes(text)) {
    return [text.slice(0, MOST_CHARACTERS)];
  }
  const around = patch?.find(
    ({ newStart, newLines }) => newStart <= line && line < newStart + newLines,
  );
  if (!around) return changedLines(file);
  return changedLines({ ...file, status: "modified", ...sidesOf([around]) });
}

/** What stood where hunks changed a file, before and after. */
export function sidesOf(hunks: readonly PatchHunk[]): { old: string; new: string } {
  const lines = hunks.flatMap((hunk) => hunk.lines);
  const without = (sign: string) =>
    lines.flatMap((line) => (line.startsWith(sign) ? [] : line.slice(1))).join("\n");
  return { old: without("+"), new: without("-") };
}

/** Whether a line says enough to be known again by itself. */
export function isTelling(line: string): boolean {
  return line.length >= LEAST_CHARACTERS;
}

function linesOnlyIn(text: string, other: string): string[] {
  const whole = unformatted(other);
  const known = new Set(other.split("\n").map(unformatted));
  const lines = [...new Set(text.split("\n").map(unformatted))]
    .filter((line) => !known.has(line) && !whole.includes(line))
    .sort((one, two) => two.length - one.length);
  const telling = lines.filter(isTelling);
  return (telling.length > 0 ? telling : lines)
    .slice(0, MOST_LINES)
    .map((line) => line.slice(0, MOST_CHARACTERS));
}

/** Those of the lines to which another change did the same. */
export function alsoChangedBy(
  { old = "", new: fresh = "" }: Pick<WorktreeFileChange, "old" | "new">,
  lines: readonly string[],
): string[] {
  const [before, after] = [unformatted(old), unformatted(fresh)];
  return lines.filter((line) => {
    const text = line.trimStart();
    const [without, within] = line.startsWith(GONE) ? [after, before] : [before, after];
    return text === "" || (within.includes(text) && !without.includes(text));
  });
}
