import type { ReadContext } from "../read-context.ts";
import { part, type Sql } from "../store/sql.ts";
import { visibleTo } from "./access.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { IS_WORK, sessionRows } from "./session-rows.ts";
import { ISSUE_REF } from "./transcript-facts.ts";

/**
 * The refs that sessions name, whether or not there is such an issue. Nobody attaches a session to a
 * tracker's ticket: the one it works on is in its commits, or named again and again.
 */
export const namedIssues: ReadModel = {
  version: 3,
  tables: `
    CREATE TABLE named_issues (
      session_id TEXT NOT NULL,
      ref TEXT NOT NULL,
      times INTEGER NOT NULL,
      commit_count INTEGER NOT NULL,
      PRIMARY KEY (session_id, ref)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX named_issues_by_ref ON named_issues (ref);
  `,
  reads: [sessionRows],
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) {
      const isSaid = ofSession.some(({ type }) => type === "quillmere.session.message_posted");
      if (isSaid) saveNames(sql, sessionId);
      for (const event of ofSession) {
        if (event.type !== "quillmere.session.files_changed") continue;
        saveCommit(sql, sessionId, event.payload.commit?.subject ?? "");
      }
    }
  },
};

/** Finds the rows of `named_issues` that tell of work: a ref that is named only once may be a remark. */
export const IS_WORKED_ON = part`(times >= 2 OR commit_count > 0)`;

/** The ticket that most of a session's commits name, else the one that it names most itself. */
export function ticketNamedIn(sql: Sql, sessionId: string): string | undefined {
  return sql.get<{ item_id: string }>`
    SELECT item_id FROM named_issues CROSS JOIN item_refs USING (ref)
    WHERE session_id = ${sessionId} AND ${IS_WORKED_ON} AND is_ticket = 1
    ORDER BY commit_count DESC, times DESC, ref LIMIT 1`?.item_id;
}

/** How often a session and its commits name an issue, by any ref that it had. */
export function evidenceFor(
  sql: Sql,
  sessionId: string,
  itemId: string,
): { commits: number; mentions: number } {
  const found = sql.get<{ commits: number; mentions: number }>`
    SELECT coalesce(sum(commit_count), 0) AS commits, coalesce(sum(times), 0) AS mentions
    FROM item_refs CROSS JOIN named_issues USING (ref)
    WHERE item_id = ${itemId} AND session_id = ${sessionId}`;
  return found ?? { commits: 0, mentions: 0 };
}

/** The sessions that name an issue at all, as far as the caller may open them. */
export function sessionsNaming({ sql, caller }: ReadContext, itemId: string): string[] {
  const rows = sql.all<{ session_id: string }>`
    SELECT DISTINCT session_id
    FROM item_refs CROSS JOIN named_issues USING (ref) CROSS JOIN session_rows USING (session_id)
    WHERE item_refs.item_id = ${itemId} AND listed = 1 AND ${visibleTo(caller)}`;
  return rows.map(({ session_id }) => session_id);
}

/** A conversation with the assistant is about issues, and works on none. */
function saveNames(sql: Sql, sessionId: string): void {
  const named = sql.all<{ ref: string; times: number }>`
    SELECT key AS ref, value AS times
    FROM session_rows, json_each(state, '$.transcript.mentions')
    WHERE session_id = ${sessionId} AND ${IS_WORK}`;
  for (const { ref, times } of named) {
    sql.run`
      INSERT INTO named_issues VALUES (${sessionId}, ${ref}, ${times}, 0)
      ON CONFLICT DO UPDATE SET times = excluded.times WHERE excluded.times <> times`;
  }
}

function saveCommit(sql: Sql, sessionId: string, subject: string): void {
  for (const ref of new Set(subject.match(ISSUE_REF))) {
    sql.run`
      INSERT INTO named_issues VALUES (${sessionId}, ${ref}, 0, 1)
      ON CONFLICT DO UPDATE SET commit_count = commit_count + 1`;
  }
}
