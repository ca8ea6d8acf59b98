import { canAuthor } from "@quillmere/changes/acting-call.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { pathBaseName } from "@quillmere/schema/paths.ts";
import { firstIdAt } from "../store/event-ids.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { firstCallAt, type RecordedTurn, withSubagents } from "./turn.ts";

/**
 * A command writes its files shortly before it ends. What changed earlier, while it waited for a yes
 * or ran tests, is more likely the work of a person beside it.
 */
const LAST_MOMENTS_MS = 5000;

/** A call that ended, and may have written files itself. */
export interface Command {
  text: string;
  from: number;
  to: number;
}

export function commandsIn(sql: Sql, turn: RecordedTurn): Command[] {
  const from = firstIdAt(firstCallAt(turn));
  const messages = sql.all<{ arrival: number }>`
    SELECT arrival FROM events WHERE id BETWEEN ${from} AND ${firstIdAt(turn.ended_at)}
      AND type = 'quillmere.session.message_posted' AND +session_id IN ${withSubagents(turn)}
    ORDER BY id`;
  const calls = new Map<string, { text: string; from: number }>();
  const commands: Command[] = [];
  for (const { arrival } of messages) {
    const event = eventAt(sql, arrival);
    if (event?.type !== "quillmere.session.message_posted") continue;
    const at = Date.parse(event.occurredAt);
    for (const block of event.payload.blocks ?? []) {
      if (block.kind === "tool_use" && canAuthor(block.name, block.input)) {
        calls.set(block.toolUseId, { text: JSON.stringify(block.input) ?? "", from: at });
      }
      const call = block.kind === "tool_result" && calls.get(block.toolUseId);
      if (!call) continue;
      // Some agents log a call only with its result: when it began is unknown.
      const began = call.from < at ? call.from : 0;
      commands.push({ text: call.text, from: Math.max(began, at - LAST_MOMENTS_MS), to: at });
    }
  }
  return commands;
}

/**
 * Whether a command ran when the file last changed. A deleted file has no time of its change, and older
 * records lack it: then a command that names the file counts.
 */
export function hasRunFor(
  { path, changedAt }: WorktreeFileChange,
  { text, from, to }: Command,
  committedAt: number,
): boolean {
  if (!changedAt) return from < committedAt && text.includes(pathBaseName(path) ?? path);
  const at = Date.parse(changedAt);
  return from <= at && at <= to && at < committedAt;
}
