import { alsoChangedBy, isTelling, sidesOf } from "@quillmere/api-client/git/file-marks.ts";
import { sessionPath } from "@quillmere/changes/session-paths.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { joinPath } from "@quillmere/schema/paths.ts";
import { changesOfCall, type EditCall } from "../read-models/edits.ts";
import type { Sql } from "../store/sql.ts";
import type { LinesByPath, LinesOfFile } from "./own-lines.ts";

/** Each takes a look into the log. */
const MOST_EDITS = 500;

/** An edit as its agent told of it. That of a subagent belongs to the session that started it. */
export interface ReportedEdit {
  session_id: string;
  event_id: string;
  call: EditCall;
}

/**
 * The latest edits of files, whether or not git's record of their turn was kept: there is none from
 * before a repository was saved, nor in one that is too large.
 */
export function reportedEdits(
  sql: Sql,
  roots: readonly string[],
  paths: readonly string[],
  until: number,
): ReportedEdit[] {
  if (paths.length === 0) return [];
  const places = roots.flatMap((root) => paths.map((path) => joinPath(root, path)));
  const time = new Date(until).toISOString();
  const calls = sql.all<EditCall & { event_id: string; root_id: string | null }>`
    SELECT edit_calls.*, events.id AS event_id, root_id
    FROM edited_paths JOIN edit_calls USING (session_id, paths) JOIN events USING (arrival)
      JOIN session_rows ON session_rows.session_id = edit_calls.session_id
    WHERE first_at < ${time} AND called_at < ${time} AND failed = 0 AND EXISTS (
      SELECT 1 FROM json_each(edited_paths.paths)
      WHERE value IN (SELECT value FROM json_each(${JSON.stringify(places)})))
    ORDER BY called_at DESC, arrival LIMIT ${MOST_EDITS}`;
  return calls.map(({ event_id, root_id, ...call }) => {
    return { session_id: root_id ?? call.session_id, event_id, call };
  });
}

/** Those of a commit's lines that an edit brought. */
export function linesOfEdit(
  sql: Sql,
  { call }: ReportedEdit,
  roots: readonly string[],
  linesOf: LinesByPath,
): LinesOfFile[] {
  return changesOfCall(sql, call).flatMap((change) => {
    const path = sessionPath(change.path, roots);
    const lines = alsoChangedBy(sides(change), linesOf.get(path)?.filter(isTelling) ?? []);
    return lines.length > 0 ? [{ path, lines }] : [];
  });
}

/** What a file held before it was written over whole is not known: then nothing counts as changed. */
function sides({ kind, patch, old, new: fresh }: FileChange) {
  if (patch) return sidesOf(patch);
  return { old: kind === "written" ? fresh : old, new: fresh };
}
