import type { EventOrigin, StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** A "stop" is any order about a run that is no word to its agent. */
export type MailKind = "request" | "stop" | "answer" | "message";

/**
 * What concerns a machine that takes runs: requests to it, and words to the sessions it runs. What
 * is only told again, by a copy, a fork or a teammate's shared session, asks nothing of anybody.
 */
export const machineMail: ReadModel = {
  version: 5,
  tables: `
    CREATE TABLE session_machines (
      session_id TEXT PRIMARY KEY,
      runtime_id TEXT NOT NULL,
      asked_at TEXT NOT NULL
    ) STRICT;
    CREATE TABLE machine_mail (
      runtime_id TEXT NOT NULL,
      arrival INTEGER NOT NULL,
      kind TEXT NOT NULL,
      session_id TEXT NOT NULL,
      PRIMARY KEY (runtime_id, arrival)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const event of events) {
      const kind = kindOf(event);
      if (kind && event.sessionId) foldMail(sql, event, kind, event.sessionId);
    }
  },
};

export interface Mail {
  arrival: number;
  kind: MailKind;
  session_id: string;
}

export function mailFor(sql: Sql, runtimeId: string, after: number, limit: number): Mail[] {
  return sql.all<Mail>`
    SELECT arrival, kind, session_id FROM machine_mail
    WHERE runtime_id = ${runtimeId} AND arrival > ${after} ORDER BY arrival LIMIT ${limit}`;
}

export function isAskedAfter(sql: Sql, runtimeId: string, after: number): boolean {
  const request = sql.get`
    SELECT 1 FROM machine_mail
    WHERE runtime_id = ${runtimeId} AND arrival > ${after} AND kind = 'request' LIMIT 1`;
  return request !== undefined;
}

/** Stops that came after the latest run of a session was asked for. */
export function stopsOfRun(sql: Sql, runtimeId: string, sessionId: string): Mail[] {
  return sql.all<Mail>`
    SELECT arrival, kind, session_id FROM machine_mail
    WHERE runtime_id = ${runtimeId} AND session_id = ${sessionId} AND kind = 'stop'
      AND arrival > (SELECT max(arrival) FROM machine_mail
        WHERE runtime_id = ${runtimeId} AND session_id = ${sessionId} AND kind = 'request')
    ORDER BY arrival`;
}

const TOLD_AGAIN = new Set<EventOrigin | undefined>(["fork", "copy", "git", "relay"]);

function kindOf(event: StoredEvent): MailKind | undefined {
  if (TOLD_AGAIN.has(event.from)) return undefined;
  switch (event.type) {
    case "quillmere.session.run_requested":
      return "request";
    case "quillmere.session.stop_requested":
    case "quillmere.session.command_issued":
      return "stop";
    case "quillmere.session.interrupted":
      // Capture reports interruptions that have happened: passed on, one would stop the next turn.
      return event.from === "capture" ? undefined : "stop";
    case "quillmere.session.permission_resolved":
      return "answer";
    case "quillmere.session.doc_attached":
      return "message";
    case "quillmere.session.message_posted":
      return event.payload.origin === "chat" && event.payload.target !== "room"
        ? "message"
        : undefined;
    default:
      return undefined;
  }
}

function foldMail(sql: Sql, event: StoredEvent, kind: MailKind, sessionId: string): void {
  if (event.type === "quillmere.session.run_requested") {
    sql.run`
      INSERT INTO session_machines
      VALUES (${sessionId}, ${event.payload.runtimeId}, ${event.occurredAt})
      ON CONFLICT DO UPDATE SET runtime_id = excluded.runtime_id, asked_at = excluded.asked_at
      WHERE excluded.asked_at >= asked_at`;
  }
  sql.run`
    INSERT INTO machine_mail (runtime_id, arrival, kind, session_id)
    SELECT runtime_id, ${event.arrival}, ${kind}, session_id FROM session_machines
    WHERE session_id = ${sessionId}`;
}
