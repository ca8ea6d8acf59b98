import {
  builtinShortcuts,
  conversationReason,
  type HarnessShortcuts,
} from "../harness-shortcuts.ts";
import { type BuiltinCommand, builtinCommands } from "./builtin-command.ts";

/** As OpenCode 1.19.4 lists them. */
const OPENCODE_BUILTINS: readonly BuiltinCommand[] = builtinCommands({
  rename: "sessions",
  timeline: "terminal",
  fork: "conversation",
  compact: "context",
  undo: "conversation",
  redo: "conversation",
  timestamps: "terminal",
  thinking: "terminal",
  copy: "terminal",
  export: "conversation",
  diff: "other",
  editor: "terminal",
  skills: "other",
  warp: "sessions",
  move: "sessions",
  sessions: ["sessions", "Switch session"],
  new: ["sessions", "New session"],
  workspaces: "sessions",
  models: "model",
  agents: "model",
  mcps: "mcp",
  variants: "model",
  connect: "auth",
  org: "status",
  status: "status",
  update: "other",
  debug: "status",
  themes: "terminal",
  help: "other",
  exit: ["exit", "Exit the app"],
  init: "memory",
  review: "other",
});

const LEAVE = ["exit", "quit", "q"];
const HOME = ["sessions", "resume", "continue", "new"];

const terminal = builtinShortcuts({
  label: "OpenCode",
  bin: "opencode",
  builtins: OPENCODE_BUILTINS,
});

/** OpenCode's server reports its own commands; those of its screen mean nothing without it. */
export const OPENCODE_SHORTCUTS: HarnessShortcuts = {
  shell: { reply: false, format: "plain" },
  leave: LEAVE,
  home: HOME,
  // A sentence for a command that is there already takes the place of its usual one.
  sessionBound: new Map([
    ...[...terminal.sessionBound].filter(([name]) => ![...LEAVE, ...HOME].includes(name)),
    ["undo", conversationReason("OpenCode")],
    ["redo", conversationReason("OpenCode")],
    ["share", "the whole session is in the web app; share it from there"],
    ["unshare", "the whole session is in the web app; share it from there"],
    ["export", "the whole session is in the web app"],
    ["editor", "type the message here; paste a long one and it stays collapsed"],
    ["themes", "it changes how OpenCode's own screen draws"],
    ["details", "ctrl+o expands tool calls here"],
  ]),
};
