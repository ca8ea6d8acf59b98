import type { ClaudeFile } from "./claude-file.ts";
import { personsWords } from "./claude-words.ts";
import type { Reading } from "./fact.ts";
import { firstLine } from "./first-line.ts";
import { type Json, textOf } from "./json.ts";

/** A command of the person's with its task: `/subtask write the tides`. */
const COMMAND = /^(\/\S+)\s+([\s\S]+)$/;

/**
 * A helper that the person started by a command, while the agent itself did nothing: told as if the
 * agent had called it. Newer versions name the helper in a record before the command.
 */
export function commandRecord(
  before: ClaudeFile,
  record: Json,
  session: string,
  id: string,
): Reading<ClaudeFile> {
  const launched = textOf(record.launchedAgentId);
  if (launched) return { state: { ...before, launched }, facts: [] };
  const text = personsWords(record, record.content);
  const [, command, prompt] = COMMAND.exec(text) ?? [];
  const child = before.launched;
  if (!prompt || !(child || command === "/subtask")) return { state: before, facts: [] };
  const { at } = before;
  const toolUseId = `${id}:call`;
  const agentType = "fork";
  const description = firstLine(prompt);
  const input = { description, prompt, subagent_type: agentType };
  return {
    state: { ...before, launched: undefined },
    facts: [
      { kind: "turn", session, id, at, edge: "start" },
      { kind: "message", session, id, at, role: "user", text, blocks: [] },
      { kind: "spawn", session, toolUseId, at, agentType, description, prompt, child },
      {
        kind: "message",
        session,
        id: toolUseId,
        at,
        role: "assistant",
        text: "",
        blocks: [
          { kind: "tool_use", toolUseId, name: "Agent", input },
          { kind: "tool_result", toolUseId, isError: false, content: "Started" },
        ],
      },
    ],
  };
}
