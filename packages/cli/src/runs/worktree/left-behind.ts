import { normalize } from "node:path";
import { git, gitText } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import { joinNames, plural } from "@quillmere/schema/words.ts";

const MOST_NAMES = 5;
const MOST_LENGTH = 800;

/**
 * What to say about the files that no commit has: whoever goes on with a session begins without them. They lie
 * where its branch is checked out; one without a branch of its own worked in the person's checkout.
 */
export async function leftBehind(
  ref: string | undefined,
  options: GitOptions,
): Promise<string | undefined> {
  const folder = await folderOf(ref, options);
  if (!folder) return undefined;
  const status = ["status", "--porcelain", "--no-renames", "-z"];
  const answer = await git({ ...options, folder }, ...status).catch(() => "");
  const files = answer
    .toString()
    .split("\0")
    .flatMap((line) => line.slice("?? ".length) || []);
  if (files.length === 0) return undefined;
  const others = files.length - MOST_NAMES;
  const names = files.slice(0, MOST_NAMES);
  if (others > 0) names.push(`${others} more`);
  const line = `${plural(files.length, "uncommitted file")} stayed in ${folder}: ${joinNames(names)}`;
  return `${line.slice(0, MOST_LENGTH)}.`;
}

async function folderOf(ref: string | undefined, options: GitOptions): Promise<string | undefined> {
  const format = "--format=%(refname) %(worktreepath)";
  const known = ref && (await gitText(options, "for-each-ref", format, `refs/heads/${ref}`));
  if (!known) return options.folder;
  const folder = known.slice(`refs/heads/${ref} `.length);
  // On Windows git writes it with slashes.
  return folder ? normalize(folder) : undefined;
}
