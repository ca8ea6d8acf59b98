import { sessionPath } from "@quillmere/changes/session-paths.ts";
import type { Sql } from "../store/sql.ts";
import { editCalls } from "./edits.ts";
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
  const calls = editCalls(sql, sessionId);
  const reported = calls.filter(({ failed, called_at }) => !failed && called_at >= since);
  const recorded = records.filter(({ ended_at }) => ended_at >= since);
  const paths = [...reported, ...recorded].flatMap((one): string[] => JSON.parse(one.paths));
  return [...new Set(paths.map((path) => sessionPath(path, root)))];
}

export function hasTouchedFiles(sql: Sql, sessionId: string): boolean {
  const row = sql.get`
    SELECT 1 WHERE EXISTS (
        SELECT 1 FROM edit_calls WHERE session_id = ${sessionId} AND failed = 0)
      OR EXISTS (
        SELECT 1 FROM tree_records WHERE session_id = ${sessionId} AND span <> 'between_turns')`;
  return row !== undefined;
}
