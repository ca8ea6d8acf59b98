import { hash } from "node:crypto";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { relativePath } from "@quillmere/schema/paths.ts";

/** Shorter changes, such as one bracket, happen twice by chance. */
const LEAST_CHARACTERS = 12;
const MARK_LENGTH = 20;

/** What a change did to a file, so that it is known again after a rebase, a squash or in another commit. */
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
  const lines = patch.flatMap((hunk) => hunk.lines.filter((line) => !line.startsWith(" ")));
  const changed = lines.join("\n");
  const marks = changed.length < LEAST_CHARACTERS ? [] : [hash("sha256", changed)];
  if (newBlob) marks.push(newBlob);
  return {
    path: relativePath(path, root) || path,
    marks: marks.map((mark) => mark.slice(0, MARK_LENGTH)),
  };
}
