import { fileChangesFromBlocks } from "@quillmere/changes/file-changes.ts";
import { accumulate } from "@quillmere/changes/file-summaries.ts";
import { withSessionPaths } from "@quillmere/changes/session-paths.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";

export const name = "file changes of a transcript of 100,000 events";
export const goal = 3;

interface Message {
  type: string;
  payload: { text: string; blocks: SessionContentBlock[] };
}

/** Of ten events two edit a file; the others talk, read and run commands. */
const events = Array.from({ length: 100_000 }, (_, index): Message => {
  const call = (tool: string, input: object): SessionContentBlock[] => [
    { kind: "tool_use", toolUseId: `call-${index}`, name: tool, input },
  ];
  const path = `/home/sam/code/harbor/src/part-${index % 300}/view.ts`;
  const text = `  const tide = tides.at(${index});\n  return tide ? describe(tide) : "";\n`;
  const blocks = [
    () => call("Edit", { file_path: path, old_string: text, new_string: `${text}\n// ${index}` }),
    () => call("Write", { file_path: path, content: text.repeat(12) }),
    () => call("Bash", { command: `npm test -- part-${index}` }),
    () => call("Read", { file_path: path }),
  ][index % 10]?.();
  return {
    type: "quillmere.session.message_posted",
    payload: {
      text: blocks ? "" : "The tide table needs a second look. ".repeat(8),
      blocks: blocks ?? [],
    },
  };
});
const lines = events.map((event) => JSON.stringify(event));

export function yardstick(): void {
  for (const line of lines) JSON.parse(line);
}

export function subject(): void {
  const changes = events.flatMap(({ payload }) =>
    fileChangesFromBlocks("claude-code", payload.blocks).map((change) =>
      withSessionPaths(change, "/home/sam/code/harbor"),
    ),
  );
  accumulate(changes);
}
