import type { PanelKind } from "./harness-shortcuts.ts";
import { shortcutsForAgent } from "./harnesses.ts";

/** The commands that a session takes from anyone; any other is refused. */
export const SLASH_COMMANDS = [
  {
    name: "model",
    usage: "/model <model-id>",
    summary: "switch the session's model, for everyone in it",
    stateChange: true,
  },
  {
    name: "clear",
    usage: "/clear",
    summary: "start the agent's context fresh, for everyone in it",
    stateChange: true,
  },
  {
    name: "help",
    usage: "/help",
    summary: "list the commands this session understands",
    stateChange: false,
  },
] as const;

const PANEL_SUMMARY: Readonly<Record<PanelKind, string>> = {
  mcp: "MCP servers: status, sign-in, reconnect, enable and disable",
  permissions: "permission mode, allow, ask and deny rules",
  context: "what fills the context window",
  cost: "this run's cost and token use, and your plan's limits",
  status: "version, model, account and connections",
  agents: "the subagents it can use",
  hooks: "the hooks in your settings files",
  memory: "the memory files it loaded (CLAUDE.md)",
};

/** A row of the menu that "/" opens. */
export type SlashMenuEntry = {
  name: string;
  /** What it does, or why it cannot run from here. */
  summary: string;
  /** Stands behind the name, such as "<model-id>". */
  args?: string;
} & Treatment;

/** What a command means and where it runs. "harness" is sent as typed. */
type Treatment =
  | { treatment: "quillmere" | "harness" | "leave" | "home" }
  | { treatment: "panel"; panel: PanelKind }
  /** `how`: where and how it runs instead. */
  | { treatment: "screen" | "elsewhere"; how: string };

/** What a running harness says about one of its commands. */
export interface ReportedCommand {
  name: string;
  description?: string;
  argumentHint?: string;
}

/** The commands that mean something in a session. Of two with one name the first counts. */
export function slashMenuEntries(
  agent: string | null | undefined,
  reported: readonly ReportedCommand[] = [],
): SlashMenuEntry[] {
  const { panels, screen, leave, home, sessionBound } = shortcutsForAgent(agent);
  const entries: SlashMenuEntry[] = [
    ...ownEntries(),
    ...[...(panels ?? [])].map(
      ([name, panel]) =>
        ({ name, summary: PANEL_SUMMARY[panel], treatment: "panel", panel }) as const,
    ),
    ...reported.map(reportedEntry),
    ...[...(screen?.commands ?? [])].map(([name, summary]) => {
      const how = `run \`${screen?.bin}\` in a terminal and type /${name}`;
      return { name, summary, treatment: "screen", how } as const;
    }),
    ...leave.slice(0, 1).map((name) => {
      return { name, summary: "leave this session; it keeps running", treatment: "leave" } as const;
    }),
    ...home.slice(0, 1).map((name) => {
      return { name, summary: "pick another session", treatment: "home" } as const;
    }),
    ...[...sessionBound].map(
      ([name, reason]) => ({ name, summary: reason, treatment: "elsewhere", how: reason }) as const,
    ),
  ];
  const firstAt = new Map(entries.map(({ name }, index) => [name, index] as const).reverse());
  return entries.filter(({ name }, index) => firstAt.get(name) === index);
}

function ownEntries(): SlashMenuEntry[] {
  const contract = SLASH_COMMANDS.map(({ name, usage, summary }): SlashMenuEntry => {
    const args = usage.replace(`/${name}`, "").trim();
    return { name, summary, treatment: "quillmere", ...(args && { args }) };
  });
  return [
    ...contract,
    {
      name: "note",
      args: "<text>",
      summary: "leave a note for teammates; the agent doesn't see it",
      treatment: "quillmere",
    },
    {
      name: "stop",
      summary: "stop the agent running this session; the session stays open",
      treatment: "quillmere",
    },
  ];
}

function reportedEntry({ name, description, argumentHint }: ReportedCommand): SlashMenuEntry {
  return {
    name,
    summary: description || "the agent's own command",
    treatment: "harness",
    ...(argumentHint && { args: argumentHint }),
  };
}
