import type { NextKnowledgeRun } from "@quillmere/schema/knowledge-status.ts";
import { memoryInUse } from "../memory/memory-in-use.ts";
import { countToRead } from "../memory/sessions-to-read.ts";
import { noteSpend } from "../model/note-spend.ts";
import type { ReadContext } from "../read-context.ts";
import type { KnowledgeRunEvent } from "../read-models/knowledge-runs.ts";
import type { Sql } from "../store/sql.ts";
import { type NewSources, nextRun, seenUntil } from "./schedule.ts";

/** Counting further would only hold up other answers. */
const MOST_PENDING = 1000;

/** When docs are written next, and from what. */
export function nextPass(
  context: ReadContext,
  runs: readonly KnowledgeRunEvent[],
): { next: NextKnowledgeRun | null; sources: NewSources } {
  const sources = newSources(context, seenUntil(runs));
  const next = nextRun(runs, sources, context.now);
  const isPaused = next !== null && noteSpend(context).paused;
  return { sources, next: isPaused ? { kind: "later", at: tomorrow(context.now) } : next };
}

function tomorrow(now: number): string {
  const day = new Date(now);
  day.setHours(24, 0, 0, 0);
  return day.toISOString();
}

/** What there is to write from since a time. While memory is off nobody writes. */
function newSources(context: ReadContext, after: string): NewSources {
  const { sql, now } = context;
  const used = memoryInUse(sql, now);
  const { active } = used;
  if (!active) return { since: null, until: null, pending: 0 };
  const spans = [notedSince(sql, active, after), rememberedSince(sql, after)];
  const times = spans.flatMap((span) => [span?.since ?? [], span?.until ?? []].flat()).sort();
  const { sessions, capped } = countToRead(context, active, used, MOST_PENDING);
  return {
    since: times[0] ?? null,
    until: times.at(-1) ?? null,
    pending: sessions,
    pendingCapped: capped,
  };
}

interface Span {
  since: string | null;
  until: string | null;
}

function notedSince(sql: Sql, version: string, after: string): Span | undefined {
  return sql.get<Span>`
    SELECT min(written_at) AS since, max(written_at) AS until FROM memory_notes
    WHERE version = ${version} AND written_at > ${after}`;
}

function rememberedSince(sql: Sql, after: string): Span | undefined {
  return sql.get<Span>`
    SELECT min(occurred_at) AS since, max(occurred_at) AS until
    FROM memories CROSS JOIN (SELECT id, occurred_at FROM events) ON id = event_id
    WHERE event_id NOT IN (SELECT event_id FROM forgotten_memories) AND occurred_at > ${after}`;
}
