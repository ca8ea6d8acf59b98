import type { IssueRow, IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import type { Team } from "@quillmere/schema/procedures/teams.ts";
import type { ReadContext } from "../read-context.ts";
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
  return newestIssues(context, part`row ->> '$.projectEntityId' = ${projectId}`);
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
  const rows = context.sql.all<ListedIssue & { updated_at: string }>`
    SELECT item_id, row, principal_id, updated_at
    FROM items LEFT JOIN merged_people ON person_id = assignee_id
    WHERE deleted = 0 AND row IS NOT NULL AND ${visibleTo(context.caller)} AND ${which}
    ORDER BY
      status_group = 'done' AND row_number() OVER (ORDER BY updated_at DESC, item_id) > ${limit / 2},
      updated_at DESC, item_id
    LIMIT ${limit + 1}`;
  const kept = rows
    .slice(0, limit)
    .sort((one, other) => Date.parse(other.updated_at) - Date.parse(one.updated_at));
  return { issues: kept.map(issueFinisher(context)), truncated: rows.length > limit };
}

export function issueRow(context: ReadContext, itemId: string): IssueRow | undefined {
  return issueRows(context, [itemId])[0];
}

/** Rows of the issues that the caller may read, in no order. */
export function issueRows(context: ReadContext, itemIds: readonly string[]): IssueRow[] {
  const rows = context.sql.all<ListedIssue>`
    SELECT item_id, row, principal_id FROM items LEFT JOIN merged_people ON person_id = assignee_id
    WHERE item_id IN (SELECT value FROM json_each(${JSON.stringify(itemIds)}))
      AND deleted = 0 AND row IS NOT NULL AND ${visibleTo(context.caller)}`;
  return rows.length > 0 ? rows.map(issueFinisher(context)) : [];
}

/** Fills in what is not stored with a row: names, and the sessions that the reader may see. */
function issueFinisher(context: ReadContext): (listed: ListedIssue) => IssueRow {
  const names = new Map(allPrincipals(context).map(({ id, displayName }) => [id, displayName]));
  const sessions = sessionCounts(context);
  const gone = deletedPlaces(context.sql);
  const changeable = trackersTakingChanges(context);
  const present = (id: string | null) => (id && gone.has(id) ? null : id);
  return ({ item_id, row, principal_id }) => {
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
  };
}

/** Projects and teams that are no more. Their issues stay, in none. */
function deletedPlaces(sql: Sql): ReadonlySet<string> {
  const rows = sql.all<{ id: string }>`
    SELECT project_id AS id FROM projects WHERE deleted = 1
    UNION SELECT team_id FROM teams WHERE deleted = 1`;
  return new Set(rows.map(({ id }) => id));
}

function sessionCounts({ sql, caller }: ReadContext): ReadonlyMap<string, number> {
  const counts = sql.all<{ id: string; sessions: number }>`
    SELECT coalesce(item_id, name) AS id, sum(sessions) AS sessions
    FROM session_tallies LEFT JOIN item_refs ON kind = 'ref' AND ref = name
    WHERE (kind = 'issue' OR (kind = 'ref' AND is_ticket = 1)) AND ${visibleTo(caller)}
    GROUP BY id`;
  return new Map(counts.map(({ id, sessions }) => [id, sessions]));
}

/** Accounts of trackers that carry the reader's name and are nobody's here. */
function namesakes({ sql, caller }: ReadContext): IssuesPayload["identity"]["unmerged"] {
  return sql.all`
    SELECT name, count(*) AS assigned FROM tracker_people JOIN items ON assignee_id = person_id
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
