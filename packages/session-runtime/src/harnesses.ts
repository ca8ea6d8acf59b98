import {
  harnessOfAgent,
  launchedAgentStamp,
  NATIVE_SESSION_AGENT,
} from "@quillmere/schema/agent-stamp.ts";
import {
  HARNESS_NAMES,
  type HarnessId,
  type HarnessTable,
  isHarnessId,
} from "@quillmere/schema/harnesses.ts";
import { CLAUDE_CODE_SHORTCUTS } from "./commands/claude-code.ts";
import { CODEX_SHORTCUTS } from "./commands/codex.ts";
import { CURSOR_SHORTCUTS } from "./commands/cursor.ts";
import { GEMINI_SHORTCUTS } from "./commands/gemini.ts";
import { OPENCODE_SHORTCUTS } from "./commands/opencode.ts";
import { type HarnessShortcuts, NO_SHORTCUTS } from "./harness-shortcuts.ts";

export interface HarnessRecord {
  id: HarnessId;
  label: string;
  /** What a run on it uses. */
  description: string;
  /** The stamp of sessions that we start on it. */
  agentStamp: string;
  status: "ready";
  /** Which of our own commands that change a session it honours. */
  commands: { model: boolean; clear: boolean };
  /** Stands where a model is typed. */
  modelHint: string;
  shortcuts: HarnessShortcuts;
}

const READY = { status: "ready", commands: { model: true, clear: true } } as const;

const RECORDS: HarnessTable<Omit<HarnessRecord, "id" | "label">> = {
  "claude-code": {
    ...READY,
    description: "your installed claude: your login, CLAUDE.md, settings and MCP servers",
    agentStamp: launchedAgentStamp("claude-code"),
    modelHint: "a model alias or id, e.g. sonnet, opus, haiku (blank = your Claude Code default)",
    shortcuts: CLAUDE_CODE_SHORTCUTS,
  },
  quillmere: {
    ...READY,
    description: "the Agent SDK's bundled Claude, no Claude Code install needed",
    agentStamp: NATIVE_SESSION_AGENT,
    modelHint: "a model alias or id, e.g. sonnet (blank = SDK default)",
    shortcuts: { ...CLAUDE_CODE_SHORTCUTS, screen: undefined },
  },
  opencode: {
    ...READY,
    description: "sst/opencode run headless; your OpenCode providers and logins",
    agentStamp: launchedAgentStamp("opencode"),
    modelHint: "provider/model, e.g. openai/gpt-6.1-terra (blank = OpenCode default)",
    shortcuts: OPENCODE_SHORTCUTS,
  },
  codex: {
    ...READY,
    description: "your installed codex run headless; your Codex login and config",
    agentStamp: launchedAgentStamp("codex"),
    modelHint: "a model id, e.g. gpt-6.1-sol (blank = your Codex default)",
    shortcuts: CODEX_SHORTCUTS,
  },
  gemini: {
    ...READY,
    description: "your installed gemini run headless; your Google login or Gemini key",
    agentStamp: launchedAgentStamp("gemini"),
    modelHint: "a model id, e.g. gemini-2.5-pro (blank = your Gemini CLI default)",
    shortcuts: GEMINI_SHORTCUTS,
  },
  cursor: {
    ...READY,
    description: "your installed cursor-agent run headless; your Cursor login and seat",
    agentStamp: launchedAgentStamp("cursor"),
    modelHint: "a Cursor model id, e.g. auto or gpt-5.3-codex (blank = your Cursor default)",
    shortcuts: CURSOR_SHORTCUTS,
  },
};

/** Every agent harness that a session can run on. */
export const HARNESSES: readonly HarnessRecord[] = Object.keys(RECORDS)
  .filter(isHarnessId)
  .map((id) => ({ id, label: HARNESS_NAMES[id], ...RECORDS[id] }));

export function harnessById(id: string | undefined): HarnessRecord | undefined {
  return HARNESSES.find((harness) => harness.id === id);
}

/** The harness of a session with this stamp, whether we started it or only watch it. */
export function harnessForAgent(agent: string | null | undefined): HarnessRecord | undefined {
  return harnessById(agent === NATIVE_SESSION_AGENT ? "quillmere" : harnessOfAgent(agent));
}

/** What typing means in such a session. */
export function shortcutsForAgent(agent: string | null | undefined): HarnessShortcuts {
  return harnessForAgent(agent)?.shortcuts ?? NO_SHORTCUTS;
}
