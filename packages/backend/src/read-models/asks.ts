import type { WaitingFor } from "@quillmere/schema/session-status.ts";
import type { StoredEvent } from "../store/event-log.ts";
import { part, type Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/**
 * What runs ask their people. The answer may come before the question; the first answer wins. An
 * ask is open while it has a question, no answer, and its run goes on.
 */
export const asks: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE asks (
      session_id TEXT NOT NULL,
      request_id TEXT NOT NULL,
      run_id TEXT,
      kind TEXT,
      asked_at TEXT,
      arrival INTEGER,
      answer_id TEXT,
      answered_by TEXT,
      option_id TEXT,
      answers TEXT,
      PRIMARY KEY (session_id, request_id)
    ) STRICT;
    CREATE TABLE ended_runs (run_id TEXT PRIMARY KEY) STRICT;
    CREATE INDEX open_asks ON asks (session_id) WHERE answer_id IS NULL AND arrival IS NOT NULL;
  `,
  fold(sql, events) {
    for (const event of events) foldAsk(sql, event);
  },
};

export interface OpenAsk {
  session_id: string;
  request_id: string;
  kind: Exclude<WaitingFor, "turn">;
  asked_at: string;
  /** Where the log holds the question. */
  arrival: number;
}

/** A question's row waits for an answer. */
export const IS_OPEN = part`answer_id IS NULL AND arrival IS NOT NULL
  AND run_id NOT IN (SELECT run_id FROM ended_runs)`;

/** Oldest first. */
export function openAsks(sql: Sql, sessionId: string): OpenAsk[] {
  return sql.all<OpenAsk>`
    SELECT session_id, request_id, kind, asked_at, arrival FROM asks
    WHERE session_id = ${sessionId} AND ${IS_OPEN}
    ORDER BY asked_at, request_id`;
}

/** The newest answer to what a session asked: the id of its event. */
export function lastAnswerId(sql: Sql, sessionId: string): string | undefined {
  const row = sql.get<{ id: string | null }>`
    SELECT max(answer_id) AS id FROM asks WHERE session_id = ${sessionId}`;
  return row?.id ?? undefined;
}

interface AskRow {
  /** Absent while only the answer is known. */
  arrival: number | null;
  run_ended: number;
  answered_by: string | null;
  option_id: string | null;
  answers: string | null;
}

export function askOf(sql: Sql, sessionId: string, requestId: string): AskRow | undefined {
  return sql.get<AskRow>`
    SELECT arrival, run_id IN (SELECT run_id FROM ended_runs) AS run_ended, answered_by, option_id,
      answers
    FROM asks WHERE session_id = ${sessionId} AND request_id = ${requestId}`;
}

function foldAsk(sql: Sql, event: StoredEvent): void {
  switch (event.type) {
    case "quillmere.session.permission_requested": {
      const { sessionId, requestId, runId, questions, plan } = event.payload;
      const kind = plan ? "plan" : questions ? "question" : "approval";
      sql.run`
        INSERT INTO asks (session_id, request_id, run_id, kind, asked_at, arrival)
        VALUES (${sessionId}, ${requestId}, ${runId}, ${kind}, ${event.occurredAt}, ${event.arrival})
        ON CONFLICT DO UPDATE SET run_id = excluded.run_id, kind = excluded.kind,
          asked_at = excluded.asked_at, arrival = excluded.arrival
        WHERE arrival IS NULL`;
      break;
    }
    case "quillmere.session.permission_resolved": {
      const { sessionId, requestId, optionId, answers } = event.payload;
      sql.run`
        INSERT INTO asks (session_id, request_id, answer_id, answered_by, option_id, answers)
        VALUES (${sessionId}, ${requestId}, ${event.id}, ${event.actor.id}, ${optionId},
          ${answers ? JSON.stringify(answers) : null})
        ON CONFLICT DO UPDATE SET answer_id = excluded.answer_id, option_id = excluded.option_id,
          answered_by = excluded.answered_by, answers = excluded.answers
        WHERE answer_id IS NULL OR excluded.answer_id < answer_id`;
      break;
    }
    case "quillmere.session.run_ended":
      sql.run`INSERT INTO ended_runs (run_id) VALUES (${event.payload.runId}) ON CONFLICT DO NOTHING`;
      break;
    default:
  }
}
