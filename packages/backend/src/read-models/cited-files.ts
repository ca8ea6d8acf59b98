import { parseHostedLocation } from "@quillmere/schema/attachment-marker.ts";
import { parseAttachments } from "@quillmere/session-runtime/attachment-markers.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { ReadModel } from "./read-model.ts";

/** Stored files that a session's messages cite: who may read the session may read them. */
export const citedFiles: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE cited_files (
      session_id TEXT NOT NULL,
      sha256 TEXT NOT NULL,
      PRIMARY KEY (session_id, sha256)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const event of events) {
      for (const sha256 of citedBy(event)) {
        sql.run`
          INSERT INTO cited_files VALUES (${event.sessionId ?? ""}, ${sha256}) ON CONFLICT DO NOTHING`;
      }
    }
  },
};

function citedBy({ type, payload }: StoredEvent): string[] {
  if (type === "quillmere.session.message_posted") {
    return (payload.attachments ?? []).flatMap(({ sha256 }) => sha256 ?? []);
  }
  if (type !== "quillmere.session.run_requested") return [];
  // The first message of a run reaches the log only once the agent has taken it, with its files.
  return parseAttachments(payload.prompt).flatMap(
    ({ location }) => parseHostedLocation(location)?.sha256 ?? [],
  );
}
