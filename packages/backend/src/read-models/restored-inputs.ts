import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** Where the log holds the whole input of calls that capture had clipped. */
export const restoredInputs: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE restored_inputs (
      session_id TEXT NOT NULL,
      tool_use_id TEXT NOT NULL,
      arrival INTEGER NOT NULL,
      PRIMARY KEY (session_id, tool_use_id)
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      if (event.type !== "quillmere.session.tool_input_restored") continue;
      const { sessionId, toolUseId } = event.payload;
      sql.run`
        INSERT INTO restored_inputs VALUES (${sessionId}, ${toolUseId}, ${event.arrival})
        ON CONFLICT DO UPDATE SET arrival = excluded.arrival WHERE excluded.arrival > arrival`;
    }
  },
};

export function restoredInput(sql: Sql, sessionId: string, toolUseId: string): unknown {
  const row = sql.get<{ arrival: number }>`
    SELECT arrival FROM restored_inputs
    WHERE session_id = ${sessionId} AND tool_use_id = ${toolUseId}`;
  const event = row && eventAt(sql, row.arrival);
  return event?.type === "quillmere.session.tool_input_restored" ? event.payload.input : undefined;
}
