/**
 * Every agent that we read or start, with the name of its program. A new one begins here: the types of
 * tables of agents name them all, so the compiler then asks for its row in each.
 */
export const HARNESS_NAMES = {
  "claude-code": "Claude Code",
  quillmere: "Quillmere",
  opencode: "OpenCode",
  codex: "Codex",
  gemini: "Gemini CLI",
  cursor: "Cursor",
} as const;

export type HarnessId = keyof typeof HARNESS_NAMES;

/** The agents with programs of their own makers. Ours, "quillmere", writes the files of Claude Code. */
export type MakersHarnessId = Exclude<HarnessId, "quillmere">;

/** A row for each agent, in the order in which lists show them. */
export type HarnessTable<Row> = Readonly<Record<HarnessId, Row>>;

export function isHarnessId(id: string): id is HarnessId {
  return Object.hasOwn(HARNESS_NAMES, id);
}

/** The row of the agent that `id` names; nothing for one that we don't know. */
export function rowOfHarness<Row>(
  table: Partial<HarnessTable<Row>>,
  id: string | undefined = "",
): Row | undefined {
  return isHarnessId(id) ? table[id] : undefined;
}
