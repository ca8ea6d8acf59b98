import { ASSISTANT_AGENT, harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import type { StoredEvent } from "../store/event-log.ts";
import { part, type Sql } from "../store/sql.ts";
import { openTo, type Scope } from "./access.ts";
import { asks, lastAnswerId, openAsks } from "./asks.ts";
import { conclusionOf } from "./conclusions.ts";
import { foldSession } from "./fold-session.ts";
import { emptySession, type FoldedSession, isNative } from "./folded-session.ts";
import { heardAt } from "./liveness.ts";
import { participants, participantsOf } from "./participants.ts";
import { bySession, type ReadModel } from "./read-model.ts";
import { openRun } from "./run-facts.ts";
import { grantedReaders, sessionReaders } from "./session-readers.ts";
import { repositoryOf, type StoredRow, storedRow } from "./session-row.ts";

/**
 * One row for each session, finished but for what changes without an event. Lists walk the index
 * and answer from `row`; `state` is what the next event is folded into. A subagent's session is as
 * open as its root, whatever its own `open_to` says.
 */
export const sessionRows: ReadModel = {
  version: 10,
  tables: `
    CREATE TABLE session_rows (
      session_id TEXT PRIMARY KEY,
      listed INTEGER NOT NULL,
      sort_at TEXT NOT NULL,
      open_to TEXT NOT NULL CHECK (open_to <> ''),
      root_id TEXT,
      starter_id TEXT,
      harness TEXT,
      native INTEGER NOT NULL,
      ended INTEGER NOT NULL,
      open_run TEXT,
      lease_until INTEGER NOT NULL,
      lease_ttl INTEGER NOT NULL,
      item_id TEXT,
      project_id TEXT,
      team_id TEXT,
      repository TEXT,
      through_git INTEGER NOT NULL,
      row TEXT NOT NULL,
      state TEXT NOT NULL
    ) STRICT;
    CREATE INDEX session_list ON session_rows (listed, sort_at DESC, session_id);
    CREATE INDEX sessions_by_harness ON session_rows (harness, listed, sort_at);
    CREATE INDEX sessions_by_item ON session_rows (item_id) WHERE item_id IS NOT NULL;
    CREATE INDEX sessions_by_run ON session_rows (open_run) WHERE open_run IS NOT NULL;
    CREATE INDEX sessions_by_root ON session_rows (root_id) WHERE root_id IS NOT NULL;
    CREATE VIEW listed_sessions AS
      SELECT session_id, sort_at, open_to, starter_id, harness, repository, item_id,
        through_git, native, ended, open_run, lease_until, live_until, row
      FROM session_rows LEFT JOIN liveness USING (session_id) WHERE listed = 1;
  `,
  reads: [asks, participants, sessionReaders],
  fold(sql, events) {
    for (const [sessionId, ofSession] of bySession(events)) foldInto(sql, sessionId, ofSession);
  },
};

/** Finds the rows of sessions in which an agent works. A conversation with the assistant is no work. */
export const IS_WORK = part`harness IS NOT ${ASSISTANT_AGENT}`;

export function foldedSession(sql: Sql, sessionId: string): FoldedSession | undefined {
  const row = sql.get<{ state: string }>`
    SELECT state FROM session_rows WHERE session_id = ${sessionId}`;
  return row && JSON.parse(row.state);
}

/** Writes a session's row anew, after something changed that is no event of it. */
export function refreshSessionRow(sql: Sql, sessionId: string): void {
  const state = foldedSession(sql, sessionId);
  if (state) saveSession(sql, sessionId, state);
}

function foldInto(sql: Sql, sessionId: string, events: readonly StoredEvent[]): void {
  const state = foldedSession(sql, sessionId) ?? emptySession();
  for (const event of events) foldSession(state, event);
  saveSession(sql, sessionId, state);
}

function saveSession(sql: Sql, sessionId: string, state: FoldedSession): void {
  const row: StoredRow = storedRow(state, {
    sessionId,
    openAsks: openAsks(sql, sessionId).map(({ kind }) => kind),
    lastAnswerId: lastAnswerId(sql, sessionId),
    participants: participantsOf(sql, sessionId),
    ...conclusionOf(sql, sessionId),
    heardAt: heardAt(sql, sessionId),
  });
  const { created } = state;
  const { idle } = row;
  const run = openRun(state)?.started;
  const isListed = created && !created.rootSessionId && !state.localTeam?.value;
  const readers = grantedReaders(sql, sessionId).map(({ principal_id }) => principal_id);
  const repository = repositoryIdentity(repositoryOf(state))?.fullName ?? null;
  sql.run`
    INSERT OR REPLACE INTO session_rows VALUES (
      ${sessionId},
      ${isListed ? 1 : 0},
      ${idle.lastEventAt ?? idle.startedAt},
      ${openTo(scopeOf(state), [created?.starterId, ...readers])},
      ${created?.rootSessionId ?? null},
      ${created?.starterId ?? null},
      ${harnessOfAgent(created?.agent) ?? null},
      ${isNative(state) ? 1 : 0},
      ${idle.attributes.endedAt ? 1 : 0},
      ${openRun(state)?.runId ?? null},
      ${run ? Date.parse(run.at) + run.leaseTtlMs : 0},
      ${run?.leaseTtlMs ?? 0},
      ${state.itemId?.value ?? null},
      ${state.projectId?.value ?? null},
      ${state.teamId?.value ?? null},
      ${repository},
      ${idle.sharedThroughGit ? 1 : 0},
      ${JSON.stringify(row)},
      ${JSON.stringify(state)})`;
}

/** A conversation with the assistant is its person's alone, and so is what a teammate shared with a few. */
function scopeOf({ created, visibility }: FoldedSession): Scope {
  const scope = visibility?.value ?? "workspace";
  const isSharedWithFew = created?.throughGit && scope === "restricted";
  return created?.agent === ASSISTANT_AGENT || isSharedWithFew ? "held" : scope;
}
