import type { TurnFilesRecord } from "@quillmere/schema/turn-files.ts";
import { plural } from "@quillmere/schema/words.ts";
import { shortSha } from "../../format/text.ts";

/** How many files changed, and when: "3 files changed during this turn". */
export function turnFilesLine({ files, omittedFiles = 0, span, commit }: TurnFilesRecord): string {
  const changed = `${plural(files.length + omittedFiles, "file")} changed`;
  if (span === "commit" && commit) return `Committed ${shortSha(commit.sha)}: ${changed}`;
  return `${changed} ${span === "between_turns" ? "between turns" : "during this turn"}`;
}

export function omittedLine(count: number): string {
  return count === 1
    ? "1 more file changed and isn't listed."
    : `${count} more files changed and aren't listed.`;
}
