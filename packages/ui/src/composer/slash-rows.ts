import type { SlashMenuEntry } from "@quillmere/session-runtime/slash-menu.ts";

const SHOWN_ROWS = 6;
const UNLISTED = new Set(["note", "stop"]);

/** The commands that a text asks for: first those that begin so, then those that hold it. */
export function slashMatches(entries: readonly SlashMenuEntry[], text: string): SlashMenuEntry[] {
  const query = /^\/([^\s/]*)$/.exec(text)?.[1]?.toLowerCase();
  if (query === undefined) return [];
  const listed = entries.filter(canList);
  const begins = ({ name }: SlashMenuEntry) => name.toLowerCase().startsWith(query);
  const holds = ({ name }: SlashMenuEntry) => name.toLowerCase().includes(query);
  return [...listed.filter(begins), ...listed.filter((entry) => !begins(entry) && holds(entry))];
}

function canList({ name, treatment }: SlashMenuEntry): boolean {
  if (treatment === "leave" || treatment === "home") return false;
  return treatment !== "quillmere" || !UNLISTED.has(name);
}

/** The rows in view, which keep the selected one among them. */
export function shownRows<Row>(rows: readonly Row[], selected: number) {
  const first = Math.min(
    Math.max(0, selected - SHOWN_ROWS + 1),
    Math.max(0, rows.length - SHOWN_ROWS),
  );
  const shown = rows.slice(first, first + SHOWN_ROWS);
  return { first, shown, hidden: rows.length - shown.length };
}
