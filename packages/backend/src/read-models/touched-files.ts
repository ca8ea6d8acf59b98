import { sessionPath } from "@quillmere/changes/session-paths.ts";
import type { Sql } from "../store/sql.ts";
import { laterTime } from "./latest.ts";

/**
 * The files that a session changed, relative to its repository and in the order in which it came to
 * them, each with the time of its last change. Long sessions change the same files again and again.
 */
export function touchedFiles(
  sql: Sql,
  sessionId: string,
  folder: string | undefined,
): Map<string, string> {
  const record = sql.get<{ root: string }>`
    SELECT root FROM tree_records WHERE session_id = ${sessionId} AND span <> 'between_turns'
    ORDER BY ended_at DESC, arrival DESC LIMIT 1`;
  const changes = sql.all<{ paths: string; last: string }>`
    SELECT paths, max(at) AS last FROM (
      SELECT paths, called_at AS at FROM edit_calls WHERE session_id = ${sessionId} AND failed = 0
      UNION ALL
      SELECT paths, ended_at FROM tree_records
      WHERE session_id = ${sessionId} AND span <> 'between_turns')
    GROUP BY paths ORDER BY min(at)`;
  const files = new Map<string, string>();
  for (const { paths, last } of changes) {
    const changed: string[] = JSON.parse(paths);
    for (const path of changed.map((one) => sessionPath(one, record?.root ?? folder))) {
      files.set(path, laterTime(files.get(path), last));
    }
  }
  return files;
}

export function hasTouchedFiles(sql: Sql, sessionId: string): boolean {
  const row = sql.get`
    SELECT 1 WHERE EXISTS (
        SELECT 1 FROM edit_calls WHERE session_id = ${sessionId} AND failed = 0)
      OR EXISTS (
        SELECT 1 FROM tree_records WHERE session_id = ${sessionId} AND span <> 'between_turns')`;
  return row !== undefined;
}
