import type { CommitSession } from "@quillmere/schema/procedures/machine/commits.ts";
import type { ReadContext } from "../read-context.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";
import { canOpenSession } from "./session-access.ts";

/** Hashes are written in full or cut short, but to no less than this. */
const SHORTEST_SHA = 7;

/** The commits that came out of sessions. */
export const commits: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE commits (
      beginning TEXT NOT NULL,
      sha TEXT NOT NULL,
      session_id TEXT NOT NULL,
      repo TEXT NOT NULL,
      remote_url TEXT,
      event_id TEXT NOT NULL,
      committed_at TEXT NOT NULL,
      PRIMARY KEY (beginning, sha, session_id)
    ) STRICT;
    CREATE INDEX commits_by_session ON commits (session_id);
  `,
  fold(sql, events) {
    for (const { type, payload, id, occurredAt } of events) {
      if (type !== "git.commit.session_linked") continue;
      const { sha, sessionId, repo, remoteUrl } = payload;
      sql.run`
        INSERT INTO commits VALUES (${sha.slice(0, SHORTEST_SHA)}, ${sha}, ${sessionId}, ${repo},
          ${remoteUrl ?? null}, ${id}, ${occurredAt}) ON CONFLICT DO NOTHING`;
    }
  },
};

/** What came out of one session, oldest first. */
export function commitsOf(
  sql: Sql,
  sessionId: string,
): { sha: string; repo: string; remote_url: string | null; committed_at: string }[] {
  return sql.all`
    SELECT sha, repo, remote_url, committed_at FROM commits
    WHERE session_id = ${sessionId} ORDER BY committed_at`;
}

interface CommitRow {
  sha: string;
  session_id: string;
  event_id: string;
  committed_at: string;
  title: string | null;
  agent: string | null;
}

/** The sessions behind commits, as far as the caller may open them. Subagents work for the one on top. */
export function sessionsOfCommits(context: ReadContext, shas: readonly string[]): CommitSession[] {
  return shas.flatMap((sha) => {
    const rows = context.sql.all<CommitRow>`
      SELECT sha, top.session_id, event_id, committed_at, top.row ->> '$.idle.displayTitle' AS title,
        top.row ->> '$.idle.attributes.agent' AS agent
      FROM commits JOIN session_rows AS own USING (session_id)
        JOIN session_rows AS top ON top.session_id = coalesce(own.root_id, own.session_id)
      WHERE beginning = ${sha.slice(0, SHORTEST_SHA)} ORDER BY committed_at DESC`;
    return rows
      .filter((row) => row.sha.startsWith(sha) || sha.startsWith(row.sha))
      .filter(({ session_id }) => canOpenSession(context, session_id))
      .map(({ session_id, title, agent, event_id, committed_at }) => ({
        sha,
        sessionId: session_id,
        title,
        agent,
        atEventId: event_id,
        committedAt: committed_at,
      }));
  });
}
