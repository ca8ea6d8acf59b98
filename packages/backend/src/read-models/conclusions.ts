import type { Distillate } from "@quillmere/schema/distillate.ts";
import type { SessionUpdate } from "@quillmere/schema/session-status.ts";
import type { Sql } from "../store/sql.ts";

export interface Conclusion {
  distillate?: Distillate;
  update?: SessionUpdate;
}

/** What a model wrote about a session. It cost something, so it is kept and never folded anew. */
export function conclusionOf(sql: Sql, sessionId: string): Conclusion {
  const row = sql.get<{ distillate: string | null; update_line: string | null }>`
    SELECT distillate, update_line FROM conclusions WHERE session_id = ${sessionId}`;
  return {
    distillate: row?.distillate ? JSON.parse(row.distillate) : undefined,
    update: row?.update_line ? JSON.parse(row.update_line) : undefined,
  };
}
