import type { StrategyRef, StrategySlot } from "@quillmere/schema/memory-claims.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** Which versions of memory were chosen, and the earlier sessions that people asked to be read. */
export const memorySetup: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE memory_choices (
      event_id TEXT PRIMARY KEY,
      slot TEXT NOT NULL,
      version TEXT,
      chosen_at TEXT NOT NULL,
      actor_id TEXT NOT NULL
    ) STRICT;
    CREATE TABLE history_requests (
      event_id TEXT PRIMARY KEY,
      asked_at TEXT NOT NULL,
      actor_id TEXT NOT NULL
    ) STRICT;
    CREATE TABLE history_sessions (session_id TEXT PRIMARY KEY) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload, id, occurredAt, actor } of events) {
      if (type === "quillmere.memory.strategy_set") {
        const version = payload.strategy && versionKey(payload.strategy);
        sql.run`
          INSERT INTO memory_choices
          VALUES (${id}, ${payload.slot}, ${version}, ${occurredAt}, ${actor.id})`;
      } else if (type === "quillmere.memory.backfill_requested") {
        sql.run`INSERT INTO history_requests VALUES (${id}, ${occurredAt}, ${actor.id})`;
        for (const sessionId of payload.sessionIds) {
          sql.run`INSERT INTO history_sessions VALUES (${sessionId}) ON CONFLICT DO NOTHING`;
        }
      }
    }
  },
};

export interface MemoryChoice {
  slot: StrategySlot;
  version: string | null;
  at: string;
  actorId: string;
}

/** Oldest first. */
export function memoryChoices(sql: Sql): MemoryChoice[] {
  return sql.all<MemoryChoice>`
    SELECT slot, version, chosen_at AS at, actor_id AS actorId FROM memory_choices
    ORDER BY chosen_at, event_id`;
}

/** When earlier sessions were asked for last. */
export function lastHistoryRequest(sql: Sql): { at: string; actorId: string } | undefined {
  return sql.get<{ at: string; actorId: string }>`
    SELECT asked_at AS at, actor_id AS actorId FROM history_requests
    ORDER BY asked_at DESC, event_id DESC LIMIT 1`;
}

/** How settings name a version. */
function versionKey({ name, version }: StrategyRef): string {
  return `${name}@${version}`;
}
