import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** Where the log holds what git saw change: in turns, between them, and in commits. */
export const treeRecords: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE tree_records (
      session_id TEXT NOT NULL,
      arrival INTEGER NOT NULL,
      span TEXT NOT NULL,
      started_at TEXT NOT NULL,
      ended_at TEXT NOT NULL,
      root TEXT NOT NULL,
      commit_sha TEXT,
      paths TEXT NOT NULL,
      PRIMARY KEY (session_id, arrival)
    ) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload, arrival } of events) {
      if (type !== "quillmere.session.files_changed") continue;
      const { sessionId, span = "turn", root, commit, files } = payload;
      sql.run`
        INSERT INTO tree_records VALUES (${sessionId}, ${arrival}, ${span},
          ${new Date(payload.startedAt).toISOString()}, ${new Date(payload.endedAt).toISOString()},
          ${root}, ${commit?.sha ?? null}, ${JSON.stringify(files.map(({ path }) => path))})`;
    }
  },
};

export interface TreeRecord {
  arrival: number;
  span: NonNullable<FilesChangedPayload["span"]>;
  started_at: string;
  ended_at: string;
  root: string;
  commit_sha: string | null;
  /** A JSON list. */
  paths: string;
}

/** What git told of a session's working tree, in the order of time. */
export function treeRecordsOf(sql: Sql, sessionId: string): TreeRecord[] {
  return sql.all<TreeRecord>`
    SELECT * FROM tree_records WHERE session_id = ${sessionId} ORDER BY ended_at, arrival`;
}
