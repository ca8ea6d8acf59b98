import type { ReadModel } from "./read-model.ts";

/** What agents were given out of the memory: one row for each piece and session. */
export const memoryUses: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE memory_uses (
      reader_id TEXT NOT NULL,
      used_at TEXT NOT NULL,
      session_id TEXT NOT NULL,
      from_id TEXT
    ) STRICT;
    CREATE INDEX memory_uses_by_reader ON memory_uses (reader_id, used_at);
  `,
  fold(sql, events) {
    for (const { type, payload, occurredAt } of events) {
      if (type !== "quillmere.context.delivered" || !payload.sessionId) continue;
      for (const { from } of payload.items) {
        sql.run`
          INSERT INTO memory_uses
          VALUES (${payload.to.id}, ${occurredAt}, ${payload.sessionId}, ${from ?? null})`;
      }
    }
  },
};
