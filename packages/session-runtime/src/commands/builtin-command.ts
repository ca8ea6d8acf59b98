/** What a command acts on. Only "exit" and "conversation" change what we say about it. */
export type ActsOn =
  | "model"
  | "permissions"
  | "terminal"
  | "memory"
  | "sessions"
  | "conversation"
  | "context"
  | "status"
  | "usage"
  | "mcp"
  | "auth"
  | "exit"
  | "other";

/** A slash command of a harness's own terminal. Run headless, no harness answers to it. */
export interface BuiltinCommand {
  name: string;
  actsOn: ActsOn;
  /** In the terminal's own words, where the name alone could mislead. */
  description?: string;
}

/** The rows of a table, in its order: menus list them so. */
export function builtinCommands(
  table: Readonly<Record<string, ActsOn | readonly [ActsOn, string]>>,
): BuiltinCommand[] {
  return Object.entries(table).map(([name, row]) =>
    typeof row === "string" ? { name, actsOn: row } : { name, actsOn: row[0], description: row[1] },
  );
}
