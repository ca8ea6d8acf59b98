import { fileChangesFromBlocks } from "@quillmere/changes/file-changes.ts";
import { withResultCreated, withResultPatch } from "@quillmere/changes/result-patch.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { MadeComputer } from "./test-computer.ts";

let computer: MadeComputer;
beforeEach(() => {
  computer = new MadeComputer();
});
afterEach(() => computer.remove());

type Block<Kind> = Extract<SessionContentBlock, { kind: Kind }>;

/** The changes of a call as a window derives them: "created full src/tides.js". */
function changesOf(
  call: Block<"tool_use">,
  result: Block<"tool_result"> | undefined,
  agent: string,
) {
  const made = fileChangesFromBlocks(agent, [call]);
  const patched = withResultPatch(made, call.toolUseId, result?.patch);
  return withResultCreated(patched, result?.created).map(({ kind, fidelity, path }) =>
    [kind, fidelity, path.slice(computer.repository.length + 1)].join(" "),
  );
}

test.each([
  {
    agent: "claude-code",
    said: { user: 3, assistant: 7 },
    failed: ["Bash", "Bash", "Bash"],
    files: [
      "created result_only src/tides.js",
      ...Array(3).fill("modified full src/day.js"),
      "modified full test/day.test.js",
      "modified full src/tides.js",
      "modified full src/day.js",
      "modified full test/day.test.js",
    ],
  },
  {
    agent: "codex",
    said: { user: 2, assistant: 3 },
    failed: ["exec_command"],
    files: [
      "created result_only test/week.test.js",
      "modified full src/week.js",
      "modified full src/export.js",
    ],
  },
  {
    agent: "gemini",
    said: { user: 2, assistant: 5 },
    failed: ["Bash"],
    files: [
      "modified full src/boats.js",
      "created full test/boats.test.js",
      "modified full test/boats.test.js",
    ],
  },
  {
    agent: "cursor",
    said: { user: 3, assistant: 4 },
    failed: [],
    files: ["written result_only src/water.js", "modified full src/day.js"],
  },
] as const)(
  "a window sees what $agent did: no call stays open, all edits show",
  async (expected) => {
    computer.place(expected.agent);
    await computer.capture();
    const messages = computer.log.payloads("quillmere.session.message_posted");
    const texts = messages.filter(({ text }) => text !== "");
    const count = (role: string) => texts.filter((message) => message.role === role).length;
    expect({ user: count("user"), assistant: count("assistant") }).toEqual(expected.said);

    const blocks = messages.flatMap((message) => message.blocks ?? []);
    const calls = blocks.filter((block) => block.kind === "tool_use");
    const results = new Map(
      blocks.flatMap((block) => (block.kind === "tool_result" ? [[block.toolUseId, block]] : [])),
    );
    const open = calls.filter(({ toolUseId }) => !results.has(toolUseId)).map(({ name }) => name);
    expect(new Set(open)).toEqual(new Set(expected.agent === "codex" ? ["apply_patch"] : []));
    const failed = calls.filter(({ toolUseId }) => results.get(toolUseId)?.isError);
    expect(failed.map(({ name }) => name)).toEqual(expected.failed);
    const files = calls.flatMap((call) =>
      changesOf(call, results.get(call.toolUseId), expected.agent),
    );
    expect(files).toEqual(expected.files);
  },
);
