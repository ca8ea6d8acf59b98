import { hash } from "node:crypto";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";

/** Shorter changes, such as one bracket, happen twice by chance. */
const LEAST_CHARACTERS = 12;
const MARK_LENGTH = 20;
/** Of one file. A change with more of them is known by the longest. */
const MOST_PARTS = 8;
/** That a file was not there before. Who made it wrote it, whatever was changed in it since. */
const MADE = "made";

/** What a change did to a file, so that it is known again after a rebase, a squash or in another commit. */
export interface MarkedFile {
  /** Below the top of its worktree. */
  path: string;
  /** Of the content that it left, and of the lines that it changed, wherever they stand. */
  marks: string[];
  /** Of each stretch of changed lines: somebody may have changed others before the commit. */
  parts: string[];
}

export function markedFile(
  { path, status, newBlob, patch = [] }: WorktreeFileChange,
  root: string,
): MarkedFile {
  const stretches = patch.flatMap(({ lines }) => stretchesIn(lines));
  const marks = marksOf([stretches.join("\n")]);
  if (newBlob) marks.push(newBlob.slice(0, MARK_LENGTH));
  const longest = stretches.toSorted((a, b) => b.length - a.length).slice(0, MOST_PARTS);
  const parts = stretches.length > 1 ? marksOf(longest) : [];
  if (status === "added") parts.push(MADE);
  return { path: relativePath(path, root) || path, marks, parts };
}

/** The changed lines of a hunk, without those around them. */
function stretchesIn(lines: readonly string[]): string[] {
  const changed = lines.map((line) => (line.startsWith(" ") ? "" : line)).join("\n");
  return changed.match(/[^\n]+(?:\n[^\n]+)*/g) ?? [];
}

const marksOf = (texts: readonly string[]) =>
  texts
    .filter((text) => text.length >= LEAST_CHARACTERS)
    .map((text) => hash("sha256", text).slice(0, MARK_LENGTH));
