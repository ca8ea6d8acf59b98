import type { ReadContext } from "../context.ts";
import { notFound } from "../refusal.ts";
import type { Sql } from "../store/sql.ts";

/** Whether the caller may open a session. A subagent's is as visible as the session on top. */
export function canOpenSession(
  { sql, caller }: Pick<ReadContext, "sql" | "caller">,
  sessionId: string,
): boolean {
  const { principalId, isAdmin } = caller;
  const row = sql.get`
    SELECT 1 FROM session_rows AS asked
    JOIN session_rows AS root ON root.session_id = coalesce(asked.root_id, asked.session_id)
    WHERE asked.session_id = ${sessionId} AND (
      root.scope = 'workspace' OR root.starter_id = ${principalId}
      OR (root.scope = 'restricted' AND ${isAdmin ? 1 : 0}) OR instr(root.readers, ${principalId}))`;
  return row !== undefined;
}

/** Whether every member of the workspace may open a session. */
export function isOpenToAll(sql: Sql, sessionId: string): boolean {
  const row = sql.get`
    SELECT 1 FROM session_rows AS asked
    JOIN session_rows AS root ON root.session_id = coalesce(asked.root_id, asked.session_id)
    WHERE asked.session_id = ${sessionId} AND root.scope = 'workspace'`;
  return row !== undefined;
}

/** Refuses in one sentence what does not exist and what the caller may not see. */
export function needOpenSession(
  context: Pick<ReadContext, "sql" | "caller">,
  sessionId: string,
): void {
  if (!canOpenSession(context, sessionId)) throw notFound();
}

/** Started by the caller, or not known yet: capture and runtimes write into no other. */
export function isOwnSession(context: Pick<ReadContext, "sql" | "caller">, sessionId: string) {
  const starterId = starterOf(context.sql, sessionId);
  return !starterId || starterId === context.caller.principalId;
}

export function startedByCaller(context: Pick<ReadContext, "sql" | "caller">, sessionId: string) {
  return starterOf(context.sql, sessionId) === context.caller.principalId;
}

function starterOf(sql: Sql, sessionId: string): string | undefined {
  const row = sql.get<{ starter_id: string | null }>`
    SELECT starter_id FROM session_rows WHERE session_id = ${sessionId}`;
  return row?.starter_id ?? undefined;
}
