import type { SessionDocRow } from "@quillmere/schema/procedures/session-records.ts";
import { eventWithId, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** A doc that a hook hands to its agent stands among the messages under this id. */
export const handedDocId = (docId: string) => `${HANDED}${docId}`;

const HANDED = "doc:";

/** Docs as sessions know them: their titles, whose agents work from them, whom they cite. */
export const sessionDocs: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE doc_titles (
      doc_id TEXT PRIMARY KEY,
      title TEXT NOT NULL,
      titled_at TEXT NOT NULL
    ) STRICT;
    CREATE TABLE gone_docs (doc_id TEXT PRIMARY KEY) STRICT;
    CREATE TABLE session_docs (
      session_id TEXT NOT NULL,
      doc_id TEXT NOT NULL,
      mode TEXT,
      changed_at TEXT NOT NULL,
      PRIMARY KEY (session_id, doc_id)
    ) STRICT;
    CREATE TABLE handed_docs (
      session_id TEXT NOT NULL,
      doc_id TEXT NOT NULL,
      PRIMARY KEY (session_id, doc_id)
    ) STRICT;
    CREATE TABLE doc_sources (
      session_id TEXT NOT NULL,
      doc_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      PRIMARY KEY (session_id, doc_id)
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) foldDoc(sql, event);
  },
};

/** The docs that a session's agent works from. */
export function docsOfSession(sql: Sql, sessionId: string): SessionDocRow[] {
  return sql.all<SessionDocRow>`
    SELECT doc_id AS docEntityId, title, mode FROM session_docs JOIN doc_titles USING (doc_id)
    WHERE session_id = ${sessionId} AND mode IS NOT NULL
      AND doc_id NOT IN (SELECT doc_id FROM gone_docs)
    ORDER BY changed_at, doc_id`;
}

/** The sessions whose agents work from a doc. */
export function sessionsWithDoc(sql: Sql, docId: string): string[] {
  return sql.all<{ session_id: string }>`
    SELECT session_id FROM session_docs WHERE doc_id = ${docId} AND mode IS NOT NULL`.map(
    ({ session_id }) => session_id,
  );
}

/** Those that a hook did not hand over yet, with the events that attached them. */
export function docsToHand(sql: Sql, sessionId: string): (SessionDocRow & { eventId: string })[] {
  return sql.all<SessionDocRow & { eventId: string }>`
    SELECT doc_id AS docEntityId, title, mode,
      substr(changed_at, instr(changed_at, ' ') + 1) AS eventId
    FROM session_docs JOIN doc_titles USING (doc_id)
    WHERE session_id = ${sessionId} AND mode IS NOT NULL
      AND doc_id NOT IN (SELECT doc_id FROM gone_docs)
      AND doc_id NOT IN (SELECT doc_id FROM handed_docs WHERE session_id = ${sessionId})
    ORDER BY changed_at, doc_id`;
}

/** The sessions that run now and have docs. */
export function liveSessionsWithDocs(sql: Sql, now: number): string[] {
  const rows = sql.all<{ session_id: string }>`
    SELECT DISTINCT session_id FROM session_docs JOIN liveness USING (session_id)
    WHERE mode IS NOT NULL AND live_until > ${now}`;
  return rows.map((row) => row.session_id);
}

export function docTitle(sql: Sql, docId: string): string | undefined {
  return sql.get<{ title: string }>`
    SELECT title FROM doc_titles
    WHERE doc_id = ${docId} AND doc_id NOT IN (SELECT doc_id FROM gone_docs)`?.title;
}

/** The written docs whose newest version cites a session. */
export function docsCiting(sql: Sql, sessionId: string): { entityId: string; title: string }[] {
  return sql.all<{ entityId: string; title: string }>`
    SELECT doc_id AS entityId, title FROM doc_sources JOIN doc_titles USING (doc_id)
    WHERE session_id = ${sessionId} AND doc_id NOT IN (SELECT doc_id FROM gone_docs)
      AND version = (SELECT max(newest.version) FROM doc_sources AS newest
        WHERE newest.doc_id = doc_sources.doc_id)
    ORDER BY title`;
}

function foldDoc(sql: Sql, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.doc.created":
    case "quillmere.doc.updated": {
      const { docId, title } = event.payload;
      if (title !== undefined) saveTitle(sql, event, docId, title);
      break;
    }
    case "quillmere.doc.deleted":
      sql.run`INSERT INTO gone_docs VALUES (${event.payload.docId}) ON CONFLICT DO NOTHING`;
      break;
    case "quillmere.session.doc_attached": {
      const { sessionId, docId, mode } = event.payload;
      saveMode(sql, event, event.payload, mode);
      sql.run`DELETE FROM handed_docs WHERE session_id = ${sessionId} AND doc_id = ${docId}`;
      break;
    }
    case "quillmere.session.message_delivered": {
      const { sessionId, messageId } = event.payload;
      if (!messageId.startsWith(HANDED)) break;
      const docId = messageId.slice(HANDED.length);
      sql.run`INSERT INTO handed_docs VALUES (${sessionId}, ${docId}) ON CONFLICT DO NOTHING`;
      break;
    }
    case "quillmere.session.doc_detached":
      saveMode(sql, event, event.payload, null);
      break;
    case "quillmere.knowledge.doc_written": {
      const { docId, version, lines } = event.payload;
      for (const cited of new Set(lines.flatMap(({ citations }) => citations))) {
        const sessionId = eventWithId(sql, cited)?.sessionId;
        if (!sessionId) continue;
        sql.run`
          INSERT INTO doc_sources VALUES (${sessionId}, ${docId}, ${version})
          ON CONFLICT DO UPDATE SET version = max(version, excluded.version)`;
      }
      break;
    }
    default:
  }
}

function saveTitle(sql: Sql, event: StoredEvent, docId: string, title: string): void {
  sql.run`
    INSERT INTO doc_titles VALUES (${docId}, ${title}, ${`${event.occurredAt} ${event.id}`})
    ON CONFLICT DO UPDATE SET title = excluded.title, titled_at = excluded.titled_at
    WHERE excluded.titled_at > titled_at`;
}

function saveMode(
  sql: Sql,
  event: StoredEvent,
  { sessionId, docId }: { sessionId: string; docId: string },
  mode: string | null,
): void {
  sql.run`
    INSERT INTO session_docs
    VALUES (${sessionId}, ${docId}, ${mode}, ${`${event.occurredAt} ${event.id}`})
    ON CONFLICT DO UPDATE SET mode = excluded.mode, changed_at = excluded.changed_at
    WHERE excluded.changed_at > changed_at`;
}
