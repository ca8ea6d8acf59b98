import { basename, join } from "node:path";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { UUID } from "@quillmere/schema/ids.ts";
import { madeSessionId, sessionIdOf } from "../session-id.ts";
import { type CallMemory, readCalls } from "./claude-calls.ts";
import { emptyQueue, type Queue, queued } from "./claude-queue.ts";
import { toolResult } from "./claude-results.ts";
import {
  agentsWords,
  isInterruption,
  isProgramsAnswer,
  personsWords,
  textsOf,
} from "./claude-words.ts";
import type { Fact, Harness, Parent, Reading, SessionFile } from "./fact.ts";
import { type Json, parsed, recordOf, recordsOf, textOf, timeOf } from "./json.ts";
import { forgetting, type Recent, recalled, remembering } from "./recent.ts";

const ID = "claude-code";

/** Titles by worth: the person's, the model's, and that of a compaction. The last of a kind counts. */
const TITLES = ["summary", "aiTitle", "customTitle"];

interface State extends CallMemory {
  /** The session of the file; older versions write subagents into it too. */
  main: string;
  /** What the file of a subagent says of itself. */
  agent?: { id: string; type?: string; toolUseId?: string; parentId?: string };
  /** Sessions that have been told. */
  told: string[];
  at: string;
  /** How much the title is worth that the session has now. */
  titled: number;
  /** A title that stands in the file before its session does. */
  early?: string;
  /** Reasoning goes along with the next message of its session. */
  thought?: { session: string; text: string };
  /** What the person typed while the agent worked. */
  queue: Queue;
  /** Records of older subagents, with the first record of each one's chain. */
  chains: Recent<string>;
}

/** Follows the files of Claude Code: one compact JSON object a line, one answer over several lines. */
export const claudeCode: Harness<State> = {
  id: ID,
  places: (home, env) => [
    {
      folder: join(env.CLAUDE_CONFIG_DIR || join(home, ".claude"), "projects"),
      file: /\.jsonl$/,
    },
  ],
  beside: (path) => (isSubagentFile(path) ? [aboutPath(path)] : []),
  recordStarts: ['{"parentUuid":', '{"type":'],
  start,
  read: (state, record, offset) =>
    withTitle(state, record) ?? withQueue(state, record, offset) ?? withMessage(state, record),
};

function isSubagentFile(path: string): boolean {
  return /[\\/]subagents[\\/]/.test(path) && basename(path).startsWith("agent-");
}

function aboutPath(path: string): string {
  return path.replace(/\.jsonl$/, ".meta.json");
}

function start({ path, beside }: SessionFile): State {
  const state: State = {
    main: "",
    told: [],
    at: "",
    titled: -1,
    open: [],
    tasks: [],
    queue: emptyQueue,
    chains: [],
  };
  const name = basename(path, ".jsonl");
  if (!isSubagentFile(path)) return { ...state, main: UUID.test(name) ? name.toLowerCase() : "" };
  const about = recordOf(parsed(beside[aboutPath(path)]));
  return {
    ...state,
    agent: {
      id: name.slice("agent-".length),
      type: textOf(about.agentType),
      toolUseId: textOf(about.toolUseId),
      parentId: textOf(about.parentAgentId),
    },
  };
}

function withTitle(state: State, record: Json): Reading<State> | undefined {
  const worth = TITLES.findLastIndex((field) => textOf(record[field]));
  const title = textOf(record[TITLES[worth] ?? ""]);
  if (!title || record.message) return undefined;
  const main = state.main || mainSession(record);
  if (worth < state.titled || !main || state.agent) return { state, facts: [] };
  const named = { ...state, main, titled: worth };
  if (!state.told.includes(main)) return { state: { ...named, early: title }, facts: [] };
  return { state: named, facts: [{ kind: "title", session: main, title }] };
}

function mainSession(record: Json): string {
  const id = textOf(record.sessionId);
  return id ? sessionIdOf(ID, id) : "";
}

function withQueue(before: State, record: Json, offset: number): Reading<State> | undefined {
  const session = before.main;
  if (before.agent || record.isSidechain || !before.told.includes(session)) return undefined;
  const change = queued(before.queue, record);
  if (!change) return undefined;
  const at = timeOf(record.timestamp, before.at);
  const state = { ...before, at, queue: change.queue };
  const text = change.words?.trim();
  if (!text) return { state, facts: [] };
  const id = textOf(record.uuid) ?? `queued:${offset}:${Date.parse(at) || 0}`;
  return {
    state,
    facts: [{ kind: "message", session, id, at, role: "user", text, blocks: [] }],
  };
}

function withMessage(before: State, record: Json): Reading<State> {
  const id = textOf(record.uuid);
  const isMessage = record.type === "user" || record.type === "assistant";
  if (!id) return { state: before, facts: [] };
  const main = before.main || mainSession(record);
  const chain = record.isSidechain && !before.agent ? chainOf(before, record, id) : undefined;
  const state: State = {
    ...before,
    main,
    at: timeOf(record.timestamp, before.at),
    chains: chain ? remembering(before.chains, id, chain) : before.chains,
  };
  const session = chain
    ? madeSessionId(ID, chain)
    : state.agent
      ? madeSessionId(ID, state.agent.id)
      : main;
  if (!isMessage || !session) return { state, facts: [] };
  const told = tell(state, record, session, chain);
  if (!told) return { state, facts: [] };
  const said =
    record.type === "user"
      ? userRecord(told.state, record, session, id)
      : assistantRecord(told.state, record, session, id);
  return { state: said.state, facts: [...told.facts, ...said.facts] };
}

function chainOf(state: State, record: Json, id: string): string {
  return recalled(state.chains, textOf(record.parentUuid) ?? "") ?? id;
}

/** Nothing can be said of a session before its folder is known. */
function tell(
  state: State,
  record: Json,
  session: string,
  chain: string | undefined,
): Reading<State> | undefined {
  if (state.told.includes(session)) return { state, facts: [] };
  const folder = textOf(record.cwd);
  if (!folder) return undefined;
  const agentId = chain ?? state.agent?.id;
  const forkedFrom = textOf(recordOf(record.forkedFrom).sessionId);
  const fact: Fact = {
    kind: "session",
    session,
    folder,
    ...(agentId && { parent: parentOf(state, record, agentId) }),
    ...(forkedFrom && !agentId && { forkedFrom: sessionIdOf(ID, forkedFrom) }),
  };
  const title: Fact[] =
    state.early && session === state.main ? [{ kind: "title", session, title: state.early }] : [];
  return { state: { ...state, told: [...state.told, session] }, facts: [fact, ...title] };
}

function parentOf(state: State, record: Json, agentId: string): Parent {
  const { type, toolUseId, parentId } = state.agent ?? {};
  return {
    session: parentId ? madeSessionId(ID, parentId) : state.main,
    agentId,
    agentType: type,
    toolUseId,
    isWithin: !state.agent,
    prompt: textsOf(recordOf(record.message).content).join("\n"),
    startedAt: state.at,
  };
}

function userRecord(state: State, record: Json, session: string, id: string): Reading<State> {
  const { content } = recordOf(record.message);
  const { at } = state;
  const results = recordsOf(content).filter((block) => block.type === "tool_result");
  const interruption: Fact[] = isInterruption(record, content)
    ? [{ kind: "turn", session, id, at, edge: "interrupted" }]
    : [];
  if (results.length > 0) {
    // Noted once a record, so it can speak for one result only.
    const details = results.length === 1 ? recordOf(record.toolUseResult) : {};
    const blocks = results.flatMap(
      (block) => toolResult(block, details, recalled(state.open, String(block.tool_use_id))) ?? [],
    );
    if (blocks.length === 0) return { state, facts: interruption };
    const open = blocks.reduce(
      (before, { toolUseId }) => forgetting(before, toolUseId),
      state.open,
    );
    return {
      state: { ...state, open },
      facts: [
        { kind: "message", session, id, at, role: "assistant", text: "", blocks },
        ...interruption,
      ],
    };
  }
  if (interruption.length > 0) return { state, facts: interruption };
  const text = personsWords(record, content);
  if (!text) {
    const end: Fact = { kind: "turn", session, id, at, edge: "end" };
    return { state, facts: isProgramsAnswer(content) ? [end] : [] };
  }
  // A subagent's instructions are the words of the agent that started it.
  const role = session === state.main ? "user" : "assistant";
  return {
    state: { ...state, thought: undefined },
    facts: [
      { kind: "turn", session, id, at, edge: "start" },
      { kind: "message", session, id, at, role, text, blocks: [] },
    ],
  };
}

function assistantRecord(before: State, record: Json, session: string, id: string): Reading<State> {
  const message = recordOf(record.message);
  const { at } = before;
  const text = agentsWords(message.content);
  const thinking = recordsOf(message.content).flatMap((block) => textOf(block.thinking) ?? []);
  const earlier = before.thought?.session === session ? [before.thought.text] : [];
  const thoughts = [...earlier, ...thinking].join("\n\n");
  const { blocks, spawns, ...memory } = readCalls(message.content, before);
  const state = { ...before, ...memory };
  const end: Fact[] =
    message.stop_reason === "end_turn" ? [{ kind: "turn", session, id, at, edge: "end" }] : [];
  if (!text && blocks.length === 0) {
    const thought = thoughts ? { session, text: thoughts } : undefined;
    return { state: { ...state, thought }, facts: end };
  }
  const all: SessionContentBlock[] = thoughts
    ? [{ kind: "thinking", text: thoughts }, ...blocks]
    : blocks;
  return {
    state: { ...state, thought: undefined },
    facts: [
      ...spawns.map((spawn): Fact => ({ kind: "spawn", session, at, ...spawn })),
      { kind: "message", session, id, at, role: "assistant", text, blocks: all },
      ...end,
    ],
  };
}
