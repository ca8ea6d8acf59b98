import type { BuiltinCommand } from "./commands/builtin-command.ts";

/** The screens of a harness that we draw ourselves from its own data. */
export type PanelKind =
  "mcp" | "permissions" | "context" | "cost" | "status" | "agents" | "hooks" | "memory";

/**
 * What typing means in a session of a harness. We run it without its own terminal, which would
 * answer these words. Maps keep the order in which menus list them; names have no "/".
 */
export interface HarnessShortcuts {
  /** A line that begins with "!" runs in a shell. None: this harness has no such mode. */
  shell?: {
    /** Whether the agent answers the result, or it only stays in the session. */
    reply: boolean;
    format: "claude" | "plain";
  };
  /** Commands that exist only in the harness's own screen, which `bin` opens. */
  screen?: { bin: string; label: string; commands: ReadonlyMap<string, string> };
  /** Commands that cannot act on the session from here, each with the sentence that says why. */
  sessionBound: ReadonlyMap<string, string>;
  /** Words that leave the session's view while it runs on. */
  leave: readonly string[];
  /** Words that go home to pick another session. */
  home: readonly string[];
  panels?: ReadonlyMap<string, PanelKind>;
}

export const NO_SHORTCUTS: HarnessShortcuts = { sessionBound: new Map(), leave: [], home: [] };

/** Commands that we answer ourselves, on every harness. */
export const QUILLMERE_OWN: ReadonlySet<string> = new Set([
  "model",
  "clear",
  "help",
  "note",
  "stop",
]);

const SESSION_PICKERS = new Set(["resume", "sessions", "continue", "chat"]);

interface Terminal {
  /** The harness's name in sentences. */
  label: string;
  /** The command that opens its terminal. */
  bin: string;
  builtins: readonly BuiltinCommand[];
  /** Sentences that say more than the usual ones, by command. */
  reasons?: Readonly<Record<string, string>>;
  shell?: HarnessShortcuts["shell"];
}

/** A harness's grammar, read off the commands of its own terminal. */
export function builtinShortcuts(terminal: Terminal): HarnessShortcuts {
  const commands = terminal.builtins.filter(({ name }) => !QUILLMERE_OWN.has(name));
  const named = (kind: string) =>
    commands.filter((command) => kindOf(command) === kind).map(({ name }) => name);
  return {
    shell: terminal.shell,
    leave: named("leave"),
    home: named("home"),
    sessionBound: new Map(
      commands
        .filter((command) => kindOf(command) === "bound")
        .map((command) => [command.name, reasonFor(command, terminal)]),
    ),
  };
}

function kindOf({ name, actsOn }: BuiltinCommand): "leave" | "home" | "bound" {
  if (actsOn === "exit" || name === "exit" || name === "quit") return "leave";
  return SESSION_PICKERS.has(name) ? "home" : "bound";
}

function reasonFor({ name, actsOn }: BuiltinCommand, { label, bin, reasons }: Terminal): string {
  const fixed = reasons?.[name];
  if (fixed) return fixed;
  if (actsOn === "conversation") return conversationReason(label);
  return `it only runs in ${label}'s own terminal, so run \`${bin}\` there and type /${name}`;
}

export function conversationReason(label: string): string {
  return `it works on ${label}'s own copy of the conversation, which Quillmere runs without that screen`;
}
