import { shellCommandText } from "@quillmere/changes/shell-command.ts";
import { categoryOf } from "@quillmere/changes/tool-category.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { pathBaseName } from "@quillmere/schema/paths.ts";
import { firstIdAt } from "../store/event-ids.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { firstCallAt, type RecordedTurn, withSubagents } from "./turn.ts";

/** Kinds of tools that may write any file. "other" holds every tool that we do not know. */
const CAN_WRITE = new Set(["command", "other"]);
/** What leaves the files of a repository alone. Agents run it all the time, also beside a person. */
const LOOKS = [
  /^(?:cat|cd|diff|du|echo|file|grep|head|jq|ls|ps|pwd|rg|sleep|sort|stat|tail|wc|which)(?!\S)/,
  /^git (?:blame|diff|grep|log|ls-files|rev-parse|show|status)(?!\S)/,
  /^(?:(?:npm|pnpm|yarn|bun)(?: run)? test|(?:cargo|go|make) test|(?:npx )?(?:jest|vitest|pytest))(?!\S)/,
];
const HARMLESS_OUTPUT = /\d?>(?:&\d|\s*\/dev\/null)/g;
const QUOTED = /"[^"]*"|'[^']*'/g;
/**
 * A command writes its files shortly before it ends. What changed earlier, while it waited for a yes
 * or ran tests, is more likely the work of a person beside it.
 */
const LAST_MOMENTS_MS = 5000;

/** A call that ended, and may have written files. */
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
      if (block.kind === "tool_use" && canWrite(block.name, block.input)) {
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

function canWrite(tool: string, input: unknown): boolean {
  if (!CAN_WRITE.has(categoryOf(tool))) return false;
  const command = shellCommandText(input)?.replace(QUOTED, "_").replace(HARMLESS_OUTPUT, "");
  if (!command || command.includes(">")) return true;
  const parts = command.split(/[;&|\n]+/).flatMap((part) => part.trim() || []);
  return parts.some((part) => !LOOKS.some((look) => look.test(part)));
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
