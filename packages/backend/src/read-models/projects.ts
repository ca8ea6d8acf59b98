import type { Project } from "@quillmere/schema/procedures/projects.ts";
import { trackerProjectId } from "../entity-ids.ts";
import type { ReadContext } from "../read-context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import { part, type SqlPart } from "../store/sql.ts";
import { visibleTo } from "./access.ts";
import { type LatestFacts, withFacts } from "./latest.ts";
import type { ReadModel } from "./read-model.ts";

/** As long as those may be that are written here: lists of projects hold them. */
const LONGEST_DESCRIPTION = 20_000;

/** The workspace's projects, and those of trackers whose issues are synced. */
export const projects: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE projects (
      project_id TEXT PRIMARY KEY,
      deleted INTEGER NOT NULL,
      state TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      const told = toldOf(event);
      if (!told) continue;
      const { projectId, at = event.occurredAt, provider, deleted, ...facts } = told;
      const row = sql.get<{ deleted: number; state: string }>`
        SELECT deleted, state FROM projects WHERE project_id = ${projectId}`;
      const known: ProjectState = row ? JSON.parse(row.state) : { facts: {} };
      const state: ProjectState = {
        facts: withFacts(known.facts, { id: event.id, occurredAt: at }, facts),
        provider: known.provider ?? provider,
      };
      sql.run`
        INSERT OR REPLACE INTO projects
        VALUES (${projectId}, ${deleted || row?.deleted ? 1 : 0}, ${JSON.stringify(state)})`;
    }
  },
};

interface ProjectFacts {
  name: string;
  description: string | null;
  hue: number;
  leads: { id: string }[];
  archived: boolean;
}

interface ProjectState {
  facts: LatestFacts<ProjectFacts>;
  provider?: string;
}

interface Told extends Partial<ProjectFacts> {
  projectId: string;
  /** Since when it is true, if not since the event. */
  at?: string;
  provider?: string;
  deleted?: true;
}

function toldOf({ type, payload }: StoredEvent): Told | undefined {
  switch (type) {
    case "quillmere.project.created":
    case "quillmere.project.updated": {
      const { projectId, name, description, hue, lead, leads } = payload;
      const one = lead ? [lead] : lead === null ? [] : undefined;
      return {
        projectId,
        name,
        description,
        hue,
        leads: (leads ?? one)?.map(({ id }) => ({ id })),
      };
    }
    case "quillmere.project.archived":
      return { projectId: payload.projectId, archived: payload.archived };
    case "quillmere.project.deleted":
      return { projectId: payload.projectId, deleted: true };
    case "quillmere.tracker.project_synced": {
      const { provider, externalId, name, description, archived, updatedAt: at } = payload;
      const projectId = trackerProjectId(provider, externalId);
      const shown = description?.slice(0, LONGEST_DESCRIPTION) ?? description;
      return { projectId, at, provider, name, description: shown, archived };
    }
    case "quillmere.tracker.issue_synced": {
      const { provider, project, updatedAt: at } = payload;
      if (!project) return undefined;
      const { externalId, name } = project;
      return { projectId: trackerProjectId(provider, externalId), at, provider, name };
    }
    default:
      return undefined;
  }
}

interface ProjectRow {
  project_id: string;
  state: string;
}

export function projectRows(
  context: ReadContext,
  { includeArchived }: { includeArchived: boolean },
): Project[] {
  const rows = context.sql.all<ProjectRow>`
    SELECT project_id, state FROM projects WHERE deleted = 0`;
  return finished(context, rows, part`project_id IS NOT NULL`)
    .filter(({ archived }) => includeArchived || !archived)
    .sort((a, b) => Number(a.archived) - Number(b.archived) || a.name.localeCompare(b.name));
}

export function projectRow(context: ReadContext, projectId: string): Project | undefined {
  const rows = context.sql.all<ProjectRow>`
    SELECT project_id, state FROM projects WHERE project_id = ${projectId} AND deleted = 0`;
  return finished(context, rows, part`project_id = ${projectId}`)[0];
}

/** `which` picks the issues that are counted. */
function finished(context: ReadContext, rows: readonly ProjectRow[], which: SqlPart): Project[] {
  const counts = issueCounts(context, which);
  return rows.flatMap(({ project_id: entityId, state }): Project[] => {
    const { facts, provider }: ProjectState = JSON.parse(state);
    if (!facts.name) return [];
    const { all = 0, open = 0 } = counts.get(entityId) ?? {};
    return [
      {
        entityId,
        name: facts.name.value,
        issueCount: all,
        openIssueCount: open,
        provider: provider ?? null,
        description: facts.description?.value || null,
        hue: facts.hue?.value ?? null,
        leads: facts.leads?.value ?? [],
        archived: facts.archived?.value ?? false,
      },
    ];
  });
}

interface IssueCount {
  id: string;
  all: number;
  open: number;
}

function issueCounts(
  { sql, caller }: ReadContext,
  which: SqlPart,
): ReadonlyMap<string, IssueCount> {
  const counts = sql.all<IssueCount>`
    SELECT project_id AS id, count(*) AS "all",
      count(*) FILTER (WHERE (status_group = 'done') = 0) AS open
    FROM items WHERE ${which} AND deleted = 0 AND ${visibleTo(caller)} GROUP BY project_id`;
  return new Map(counts.map((count) => [count.id, count]));
}
