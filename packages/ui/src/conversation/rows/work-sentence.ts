import { hasChanged } from "@quillmere/changes/file-summaries.ts";
import { plural } from "@quillmere/schema/words.ts";
import type { ConversationItem } from "../fold/item.ts";

/** What a session's work amounted to: "Made 5 edits in 3 files, ran 4 commands." */
export function workSentence(
  items: readonly ConversationItem[],
  files: readonly { edits: number; failedEdits?: number }[],
): string | undefined {
  let commands = 0;
  let failed = 0;
  for (const item of items) {
    if (item.kind !== "activity") continue;
    for (const { category, status, unanswered } of item.steps) {
      if (category === "command" && !unanswered) commands += 1;
      if (status === "error") failed += 1;
    }
  }
  const changed = files.filter(hasChanged);
  const edits = changed.reduce((sum, file) => sum + file.edits - (file.failedEdits ?? 0), 0);
  const parts = [
    ...(edits > 0 ? [`made ${plural(edits, "edit")} in ${plural(changed.length, "file")}`] : []),
    ...(commands > 0 ? [`ran ${plural(commands, "command")}`] : []),
  ];
  if (parts.length === 0) return undefined;
  const work = parts.join(", ");
  const failures = failed > 0 ? ` ${plural(failed, "step")} failed.` : "";
  return `${work.charAt(0).toUpperCase()}${work.slice(1)}.${failures}`;
}
