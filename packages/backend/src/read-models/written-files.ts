import { markedFile } from "@quillmere/computer/git/file-marks.ts";
import { relativePath } from "@quillmere/schema/paths.ts";
import type { ReadModel } from "./read-model.ts";

/** The `mark` of rows that come from a turn: these are looked up by path alone. */
export const OF_TURN = "";

/** The files that changed in commits of sessions, with marks of how, and during their turns. */
export const writtenFiles: ReadModel = {
  version: 4,
  tables: `
    CREATE TABLE written_files (
      path TEXT NOT NULL,
      mark TEXT NOT NULL,
      session_id TEXT NOT NULL,
      event_id TEXT NOT NULL,
      root TEXT NOT NULL,
      began_at INTEGER NOT NULL,
      ended_at INTEGER NOT NULL,
      PRIMARY KEY (path, mark, session_id, event_id)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const { type, payload, id } of events) {
      if (type !== "quillmere.session.files_changed" || payload.span === "between_turns") continue;
      const { sessionId, root, span, files } = payload;
      const [began, ended] = [Date.parse(payload.startedAt), Date.parse(payload.endedAt)];
      for (const file of files) {
        const path = relativePath(file.path, root) ?? file.path;
        const marks = span === "commit" ? markedFile(file, root).marks : [OF_TURN];
        for (const mark of marks) {
          sql.run`
            INSERT INTO written_files
            VALUES (${path}, ${mark}, ${sessionId}, ${id}, ${root}, ${began}, ${ended})
            ON CONFLICT DO NOTHING`;
        }
      }
    }
  },
};
