import type { ReadModel } from "./read-model.ts";

/** Stored files that a session's messages cite: who may read the session may read them. */
export const citedFiles: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE cited_files (
      session_id TEXT NOT NULL,
      sha256 TEXT NOT NULL,
      PRIMARY KEY (session_id, sha256)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const { type, payload } of events) {
      if (type !== "quillmere.session.message_posted") continue;
      for (const { sha256 } of payload.attachments ?? []) {
        if (!sha256) continue;
        sql.run`
          INSERT INTO cited_files VALUES (${payload.sessionId}, ${sha256}) ON CONFLICT DO NOTHING`;
      }
    }
  },
};
