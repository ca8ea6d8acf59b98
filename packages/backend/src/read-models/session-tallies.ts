import type { ReadContext } from "../read-context.ts";
import type { Sql } from "../store/sql.ts";
import { visibleTo } from "./access.ts";
import { IS_WORKED_ON, namedIssues } from "./named-issues.ts";
import { participants } from "./participants.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { IS_WORK, sessionRows } from "./session-rows.ts";

/**
 * What a listed session is counted for. A "guest" started one that came through git. An "issue" is what
 * it was attached to; without one it counts for each "ref" that it names repeatedly.
 */
type Kind = "starter" | "guest" | "person" | "harness" | "repository" | "issue" | "ref";

/**
 * The people, agents and repositories of listed sessions, with how many sessions each has for whom.
 * Lists and searches name them at each key that a person types, without a walk of all sessions.
 */
export const sessionTallies: ReadModel = {
  version: 3,
  tables: `
    CREATE TABLE session_names (
      session_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      name TEXT NOT NULL,
      open_to TEXT NOT NULL,
      last_at TEXT NOT NULL,
      PRIMARY KEY (session_id, kind, name)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX session_names_by_last ON session_names (kind, name, open_to, last_at);
    CREATE TABLE session_tallies (
      kind TEXT NOT NULL,
      name TEXT NOT NULL,
      open_to TEXT NOT NULL,
      sessions INTEGER NOT NULL,
      PRIMARY KEY (kind, name, open_to)
    ) STRICT, WITHOUT ROWID;
  `,
  reads: [namedIssues, participants, sessionRows],
  fold(sql, events) {
    for (const sessionId of bySession(events).keys()) countSession(sql, sessionId);
  },
};

export interface Tally {
  name: string;
  sessions: number;
  last_at: string;
}

/** By name, as far as the caller may open the sessions, the one of the newest session first. */
export function talliesOf({ sql, caller }: ReadContext, kind: Kind): Map<string, Tally> {
  const tallies = sql.all<Tally>`
    SELECT name, sum(sessions) AS sessions, max((
      SELECT max(last_at) FROM session_names AS named
      WHERE named.kind = tally.kind AND named.name = tally.name AND named.open_to = tally.open_to
    )) AS last_at
    FROM session_tallies AS tally WHERE kind = ${kind} AND sessions > 0 AND ${visibleTo(caller)}
    GROUP BY name ORDER BY last_at DESC, name`;
  return new Map(tallies.map((tally) => [tally.name, tally]));
}

/** The sessions that came through git, by who started them, as far as the caller may open them. */
export function guestSessions({ sql, caller }: ReadContext): ReadonlyMap<string, string[]> {
  const named = sql.all<{ name: string; session_id: string }>`
    SELECT name, session_id FROM session_names WHERE kind = 'guest' AND ${visibleTo(caller)}`;
  const byStarter = Map.groupBy(named, ({ name }) => name);
  return new Map([...byStarter].map(([id, rows]) => [id, rows.map((row) => row.session_id)]));
}

interface Named {
  kind: Kind;
  name: string;
  open_to: string;
  last_at: string;
}

function countSession(sql: Sql, sessionId: string): void {
  const keyOf = ({ kind, name, open_to }: Named) => [kind, name, open_to].join("\n");
  const known = new Map(namesCounted(sql, sessionId).map((named) => [keyOf(named), named]));
  const names = new Map(namesIn(sql, sessionId).map((named) => [keyOf(named), named]));
  for (const [key, named] of known) {
    if (names.has(key)) continue;
    const { kind, name } = named;
    sql.run`
      DELETE FROM session_names
      WHERE session_id = ${sessionId} AND kind = ${kind} AND name = ${name}`;
    count(sql, named, -1);
  }
  for (const [key, named] of names) {
    const { kind, name, open_to, last_at } = named;
    if (known.get(key)?.last_at === last_at) continue;
    sql.run`
      INSERT OR REPLACE INTO session_names
      VALUES (${sessionId}, ${kind}, ${name}, ${open_to}, ${last_at})`;
    if (!known.has(key)) count(sql, named, 1);
  }
}

function namesCounted(sql: Sql, sessionId: string): Named[] {
  return sql.all<Named>`
    SELECT kind, name, open_to, last_at FROM session_names WHERE session_id = ${sessionId}`;
}

/** A conversation with the assistant counts for nobody. */
function namesIn(sql: Sql, sessionId: string): Named[] {
  return sql.all<Named>`
    WITH session AS (
      SELECT session_id, starter_id, open_to, sort_at, through_git, harness, repository, item_id
      FROM session_rows WHERE session_id = ${sessionId} AND listed = 1 AND ${IS_WORK}
    )
    SELECT 'starter' AS kind, starter_id AS name, open_to, sort_at AS last_at FROM session
    WHERE starter_id IS NOT NULL
    UNION ALL SELECT 'guest', starter_id, open_to, sort_at FROM session WHERE through_git = 1
    UNION ALL SELECT 'harness', harness, open_to, sort_at FROM session WHERE harness IS NOT NULL
    UNION ALL SELECT 'repository', repository, open_to, sort_at FROM session
    WHERE repository IS NOT NULL
    UNION ALL SELECT 'issue', item_id, open_to, '' FROM session WHERE item_id IS NOT NULL
    UNION ALL SELECT 'ref', ref, open_to, '' FROM session CROSS JOIN named_issues USING (session_id)
    WHERE item_id IS NULL AND ${IS_WORKED_ON}
    UNION ALL SELECT 'person', principal_id, open_to, last_act_at
    FROM session JOIN participants USING (session_id) WHERE kind = 'human'`;
}

function count(sql: Sql, { kind, name, open_to }: Named, change: 1 | -1): void {
  sql.run`
    INSERT INTO session_tallies VALUES (${kind}, ${name}, ${open_to}, ${change})
    ON CONFLICT DO UPDATE SET sessions = sessions + ${change}`;
}
