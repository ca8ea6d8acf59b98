import type { IssueRow, IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import type { Team } from "@quillmere/schema/procedures/teams.ts";
import type { ReadContext } from "../read-context.ts";
import { isWhole } from "../store/model-tables.ts";
import { part, type Sql, type SqlPart } from "../store/sql.ts";
import { trackersTakingChanges } from "../trackers/takes-changes.ts";
import { visibleTo } from "./access.ts";
import type { StoredIssue } from "./item-state.ts";
import { allPrincipals } from "./rosters.ts";

const SAMPLE = 5;

interface ListedIssue {
  item_id: string;
  row: string;
  /** Who the assignee is here. */
  principal_id: string | null;
}

/** The most issues that one answer holds. */
const MOST = 2000;

/** What the caller may read, the newest activity first. */
export function listIssues(context: ReadContext, { limit }: { limit: number }): IssuesPayload {
  return {
    ...newestIssues(context, part`TRUE`, limit),
    identity: { principalId: context.caller.principalId, unmerged: namesakes(context) },
    unresolved: unresolvedRefs(context),
  };
}

/** The issues of a project. */
export function issuesIn(context: ReadContext, projectId: string) {
  return newestIssues(context, part`project_id = ${projectId}`);
}

/** What is open and the team's own, or assigned to one of its members. */
export function openIssuesOf(context: ReadContext, { entityId, members }: Team) {
  const ids = JSON.stringify(members);
  return newestIssues(
    context,
    part`status_group <> 'done' AND (row ->> '$.teamEntityId' = ${entityId}
      OR coalesce(principal_id, assignee_id) IN (SELECT value FROM json_each(${ids})))`,
  );
}

/**
 * Of too many, the newest half is kept as it is, with what was just finished. Of the others those that
 * are done are left out first: nobody looks for them among the open ones.
 */
function newestIssues(
  context: ReadContext,
  which: SqlPart,
  limit = MOST,
): { issues: IssueRow[]; truncated: boolean } {
  const newest = (isDone: 0 | 1) =>
    context.sql.all<ListedIssue & { updated_at: string; isDone: 0 | 1 }>`
      SELECT item_id, row, principal_id, updated_at, status_group = 'done' AS isDone
      FROM items LEFT JOIN merged_people ON person_id = assignee_id
      WHERE deleted = 0 AND (status_group = 'done') = ${isDone} AND ${visibleTo(context.caller)}
        AND ${which}
      ORDER BY updated_at DESC, item_id LIMIT ${limit + 1}`;
  const all = [...newest(0), ...newest(1)].sort(byActivity);
  const older = all.splice(limit / 2).sort((one, other) => one.isDone - other.isDone);
  const kept = [...all, ...older].slice(0, limit).sort(byActivity);
  const truncated = all.length + older.length > limit || !isWhole(context.sql, "items");
  return { issues: finishedIssues(context, kept), truncated };
}

function byActivity(one: { updated_at: string }, other: { updated_at: string }): number {
  return Date.parse(other.updated_at) - Date.parse(one.updated_at);
}

export function issueRow(context: ReadContext, itemId: string): IssueRow | undefined {
  return issueRows(context, [itemId])[0];
}

/** Rows of the issues that the caller may read, in no order. */
export function issueRows(context: ReadContext, itemIds: readonly string[]): IssueRow[] {
  const rows = context.sql.all<ListedIssue>`
    SELECT item_id, row, principal_id
    FROM json_each(${JSON.stringify(itemIds)}) CROSS JOIN items ON item_id = value
      LEFT JOIN merged_people ON person_id = assignee_id
    WHERE deleted = 0 AND row IS NOT NULL AND ${visibleTo(context.caller)}`;
  return finishedIssues(context, rows);
}

/** Fills in what is not stored with a row: names, and the sessions that the reader may see. */
function finishedIssues(context: ReadContext, listed: readonly ListedIssue[]): IssueRow[] {
  if (listed.length === 0) return [];
  const names = new Map(allPrincipals(context).map(({ id, displayName }) => [id, displayName]));
  const sessions = sessionCounts(
    context,
    listed.map(({ item_id }) => item_id),
  );
  const gone = deletedPlaces(context.sql);
  const changeable = trackersTakingChanges(context);
  const present = (id: string | null) => (id && gone.has(id) ? null : id);
  return listed.map(({ item_id, row, principal_id }) => {
    const { assignee, ...issue }: StoredIssue = JSON.parse(row);
    const id = principal_id ?? assignee?.id ?? "";
    return {
      ...issue,
      writable: issue.writable || changeable.has(issue.provider ?? ""),
      projectEntityId: present(issue.projectEntityId),
      teamEntityId: present(issue.teamEntityId),
      assignee: assignee && { ...assignee, id, name: names.get(id) ?? null },
      sessionCount: sessions.get(item_id) ?? 0,
    };
  });
}

/** Projects and teams that are no more. Their issues stay, in none. */
function deletedPlaces(sql: Sql): ReadonlySet<string> {
  const rows = sql.all<{ id: string }>`
    SELECT project_id AS id FROM projects WHERE deleted = 1
    UNION SELECT team_id FROM teams WHERE deleted = 1`;
  return new Set(rows.map(({ id }) => id));
}

function sessionCounts(
  { sql, caller }: ReadContext,
  itemIds: readonly string[],
): ReadonlyMap<string, number> {
  const counts = sql.all<{ id: string; sessions: number }>`
    WITH ids AS MATERIALIZED (SELECT value AS id FROM json_each(${JSON.stringify(itemIds)}))
    SELECT id, sum(sessions) AS sessions FROM (
      SELECT id, sessions, open_to FROM ids CROSS JOIN session_tallies ON kind = 'issue' AND name = id
      UNION ALL
      SELECT id, sessions, open_to
      FROM ids CROSS JOIN item_refs ON item_id = id AND is_ticket = 1
        CROSS JOIN session_tallies ON kind = 'ref' AND name = ref
    ) WHERE ${visibleTo(caller)} GROUP BY id`;
  return new Map(counts.map(({ id, sessions }) => [id, sessions]));
}

/** Accounts of trackers that carry the reader's name and are nobody's here. */
function namesakes({ sql, caller }: ReadContext): IssuesPayload["identity"]["unmerged"] {
  return sql.all`
    SELECT name, count(*) AS assigned FROM tracker_people CROSS JOIN items ON assignee_id = person_id
    WHERE name = ${caller.name} COLLATE NOCASE AND deleted = 0 AND ${visibleTo(caller)}
      AND person_id NOT IN (SELECT person_id FROM merged_people)
    GROUP BY person_id, name`;
}

/** Keys that begin like those of synced tickets; "UTF-8" is none. */
function unresolvedRefs({ sql, caller }: ReadContext): IssuesPayload["unresolved"] {
  const rows = sql.all<{ ref: string }>`
    SELECT DISTINCT name AS ref FROM session_tallies
    WHERE kind = 'ref' AND sessions > 0 AND ${visibleTo(caller)}
      AND name NOT IN (SELECT ref FROM item_refs)
      AND substr(name, 1, instr(name, '-')) IN (
        SELECT substr(ref, 1, instr(ref, '-')) FROM item_refs WHERE is_ticket = 1)
    ORDER BY ref`;
  return { count: rows.length, sample: rows.slice(0, SAMPLE).map(({ ref }) => ref) };
}
