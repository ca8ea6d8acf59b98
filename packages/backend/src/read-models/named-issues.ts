import type { Sql } from "../store/sql.ts";
import { part } from "../store/sql.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { sessionRows } from "./session-rows.ts";

/** What is named once is a remark; what comes again is what the session is about. */
const REPEATED = 2;

/**
 * The refs that sessions name repeatedly, whether or not there is such an issue. Nobody attaches a
 * session to a tracker's ticket: this tells which one it works on.
 */
export const namedIssues: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE named_issues (
      session_id TEXT NOT NULL,
      ref TEXT NOT NULL,
      times INTEGER NOT NULL,
      PRIMARY KEY (session_id, ref)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX named_issues_by_ref ON named_issues (ref);
  `,
  reads: [sessionRows],
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) {
      const isSaid = ofSession.some(({ type }) => type === "quillmere.session.message_posted");
      if (isSaid) saveNames(sql, sessionId);
    }
  },
};

/** The ticket that a session names most. */
export function ticketNamedIn(sql: Sql, sessionId: string): string | undefined {
  return sql.get<{ item_id: string }>`
    SELECT item_id FROM named_issues JOIN item_refs USING (ref) JOIN items USING (item_id)
    WHERE session_id = ${sessionId} AND ticket IS NOT NULL AND deleted = 0
    ORDER BY times DESC, item_refs.ref LIMIT 1`?.item_id;
}

/** Of a row of `listed_sessions`. */
export const NAMES_TICKET = part`EXISTS (
  SELECT 1 FROM named_issues JOIN item_refs USING (ref) JOIN items USING (item_id)
  WHERE named_issues.session_id = listed_sessions.session_id AND ticket IS NOT NULL)`;

function saveNames(sql: Sql, sessionId: string): void {
  const named = sql.all<{ ref: string; times: number }>`
    SELECT key AS ref, value AS times
    FROM session_rows, json_each(state, '$.transcript.mentions')
    WHERE session_id = ${sessionId} AND value >= ${REPEATED}`;
  for (const { ref, times } of named) {
    sql.run`
      INSERT INTO named_issues VALUES (${sessionId}, ${ref}, ${times})
      ON CONFLICT DO UPDATE SET times = excluded.times WHERE excluded.times <> times`;
  }
}
