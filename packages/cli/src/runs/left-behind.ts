import { git, gitText } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import { joinNames, plural } from "@quillmere/schema/words.ts";

const MOST_NAMES = 5;
const MOST_LENGTH = 800;

/**
 * What to say about the files that a branch's own checkout has and none of its commits: whoever begins at the
 * branch goes without them.
 */
export async function leftBehind(branch: string, options: GitOptions): Promise<string | undefined> {
  const where = ["for-each-ref", "--format=%(worktreepath)", `refs/heads/${branch}`];
  const folder = await gitText(options, ...where);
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
  const line = `${plural(files.length, "uncommitted file")} of the earlier session stayed in ${folder}: ${joinNames(names)}`;
  return `${line.slice(0, MOST_LENGTH)}.`;
}
