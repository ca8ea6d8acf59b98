import type { ReadContext } from "../read-context.ts";
import { titleOf } from "../read-models/folded-session.ts";
import { standingMemories } from "../read-models/memories.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import type { Sql } from "../store/sql.ts";

export interface OpenMemory {
  id: string;
  sessionId: string | null;
  type: string;
  statement: string;
}

/** What people and agents remembered, or some of it, as far as the caller may read it, the newest first. */
export function* rememberedFor(
  context: Pick<ReadContext, "sql" | "caller">,
  ids?: readonly string[],
): Iterable<OpenMemory> {
  for (const memory of standingMemories(context.sql, ids)) {
    if (!memory.sessionId || canOpenSession(context, memory.sessionId)) yield memory;
  }
}

export function sessionTitle(sql: Sql, sessionId: string): string | null {
  const state = foldedSession(sql, sessionId);
  return state ? titleOf(state) : null;
}
