import { parseHostedLocation } from "@quillmere/schema/attachment-marker.ts";
import type { MessageAttachment } from "@quillmere/schema/events/messages.ts";
import { parseAttachments } from "@quillmere/session-runtime/attachment-markers.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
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

export function sessionsCiting(sql: Sql, sha256: string): string[] {
  const rows = sql.all<{ id: string }>`
    SELECT session_id AS id FROM cited_files WHERE sha256 = ${sha256}`;
  return rows.map(({ id }) => id);
}

function citedBy({ type, payload, from }: StoredEvent): string[] {
  if (type === "quillmere.session.message_posted") return hashesOf(payload.attachments);
  // Nobody has looked at a request that was handed in, and one that wakes a session repeats a message.
  if (type !== "quillmere.session.run_requested" || from || payload.resume) return [];
  // The first message of a run reaches the log only once the agent has taken it, with its files.
  if (payload.attachments) return hashesOf(payload.attachments);
  return parseAttachments(payload.prompt).flatMap(
    ({ location }) => parseHostedLocation(location)?.sha256 ?? [],
  );
}

function hashesOf(attachments: readonly MessageAttachment[] = []): string[] {
  return attachments.flatMap(({ sha256 }) => sha256 ?? []);
}
