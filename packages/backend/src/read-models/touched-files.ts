import { sessionPath } from "@quillmere/changes/session-paths.ts";
import type { Sql } from "../store/sql.ts";
import { treeRecordsOf } from "./tree-records.ts";

/** The files that a session changed since a time, each once, relative to its repository. */
export function touchedFiles(
  sql: Sql,
  sessionId: string,
  folder: string | undefined,
  since = "",
): string[] {
  const records = treeRecordsOf(sql, sessionId).filter(({ span }) => span !== "between_turns");
  const root = records.at(-1)?.root ?? folder;
  const reported = sql.all<{ path: string }>`
    SELECT DISTINCT path FROM edits JOIN edit_calls USING (session_id, tool_use_id)
    WHERE session_id = ${sessionId} AND called_at >= ${since} AND summary ->> '$.failedEdits' = 0`;
  const seen = records
    .filter(({ ended_at }) => ended_at >= since)
    .flatMap(({ paths }): string[] => JSON.parse(paths));
  const paths = [...reported.map(({ path }) => path), ...seen];
  return [...new Set(paths.map((path) => sessionPath(path, root)))];
}

export function hasTouchedFiles(sql: Sql, sessionId: string): boolean {
  const row = sql.get`
    SELECT 1 WHERE EXISTS (SELECT 1 FROM edits WHERE session_id = ${sessionId})
      OR EXISTS (SELECT 1 FROM tree_records WHERE session_id = ${sessionId})`;
  return row !== undefined;
}
