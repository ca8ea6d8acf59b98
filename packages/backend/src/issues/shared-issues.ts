import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import type {
  IssueShareItem,
  IssueSharePrincipal,
  IssueSharePublish,
} from "@quillmere/schema/issue-share.ts";
import type { ReadContext } from "../read-context.ts";
import { isOpenToEveryone } from "../read-models/access.ts";
import { shareOf } from "../read-models/items.ts";
import { namesIn } from "../read-models/names.ts";
import { envelopeOf, eventAt, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/** What the person and their agents did to issues that belong into a repository. */
export function issuesToShare(context: ReadContext, { repo }: { repo: string }): IssueSharePublish {
  const { sql, workspace, caller } = context;
  const { tenantId, workspaceId } = workspace;
  const subjects = ownEvents(sql);
  const withheld: string[] = [];
  const items: IssueShareItem[] = [];
  for (const { item_id: itemId, ref, open_to } of ownIssues(sql)) {
    if (!isOpenToEveryone(open_to)) {
      withheld.push(itemId);
      continue;
    }
    const item = shareableItem(sql, { itemId, ref, events: subjects.get(itemId) ?? [] });
    if (item && belongsInto(repo, item)) items.push(item);
  }
  const projectIds = new Set(items.flatMap((item) => item.projectIds));
  const projects = [...projectIds].flatMap((id): [string, EventEnvelope[]][] => {
    const events = subjects.get(id);
    return events ? [[id, events.map(envelopeOf)]] : [];
  });
  const shared = new Set([...items.map(({ itemId }) => itemId), ...projectIds]);
  return {
    home: { tenantId, workspaceId },
    owner: caller.principalId,
    displayName: caller.name ?? NAMELESS,
    principals: principalsIn(
      context,
      items.flatMap(({ itemId }) => subjects.get(itemId) ?? []),
    ),
    items,
    projects: Object.fromEntries(projects),
    remaps: [...subjects].flatMap(([id, events]) =>
      shared.has(id)
        ? events.filter(({ type }) => type === "quillmere.entity.remapped").map(envelopeOf)
        : [],
    ),
    withheld,
  };
}

const NAMELESS = "A teammate";

/** By issue or project, in the order of their ids. */
function ownEvents(sql: Sql): Map<string, StoredEvent[]> {
  const rows = sql.all<{ subject_id: string; arrival: number }>`
    SELECT subject_id, arrival FROM own_issue_events`;
  const events = new Map<string, StoredEvent[]>();
  for (const { subject_id, arrival } of rows) {
    const event = eventAt(sql, arrival);
    if (!event) continue;
    const known = events.get(subject_id) ?? [];
    known.push(event);
    events.set(subject_id, known);
  }
  for (const ofSubject of events.values()) ofSubject.sort((a, b) => (a.id < b.id ? -1 : 1));
  return events;
}

/** A tracker's ticket reaches everybody from its tracker. Deleted ones count: teammates hear of it. */
function ownIssues(sql: Sql): { item_id: string; ref: string; open_to: string }[] {
  return sql.all`
    SELECT item_id, ref, open_to FROM items
    WHERE ticket IS NULL AND ref IS NOT NULL
      AND item_id IN (SELECT subject_id FROM own_issue_events)`;
}

interface OwnIssue {
  itemId: string;
  ref: string;
  events: StoredEvent[];
}

/** Nothing for a teammate's issue that no repository brings any more. */
function shareableItem(sql: Sql, { itemId, ref, events }: OwnIssue): IssueShareItem | undefined {
  const isMadeHere = events.some(({ type }) => type === "quillmere.item.created");
  const share = isMadeHere ? undefined : shareOf(sql, itemId);
  if (!isMadeHere && !share) return undefined;
  const projectIds = new Set(
    events.flatMap(({ type, payload }) =>
      type === "quillmere.item.project_set" && payload.projectId ? [payload.projectId] : [],
    ),
  );
  return {
    itemId,
    ref,
    events: events.map(envelopeOf),
    projectIds: [...projectIds],
    projectRepos: repositoriesOfItem(sql, itemId),
    origin: share ? { owner: share.owner, repo: share.repo } : null,
  };
}

function repositoriesOfItem(sql: Sql, itemId: string): string[] {
  const rows = sql.all<{ full_name: string }>`
    SELECT full_name FROM items JOIN project_repositories USING (project_id)
    WHERE item_id = ${itemId}`;
  return rows.map(({ full_name }) => full_name);
}

/** An issue whose project names no repository is for all of them. */
function belongsInto(repo: string, { origin, projectRepos }: IssueShareItem): boolean {
  if (origin) return origin.repo === repo;
  return projectRepos.length === 0 || projectRepos.some((name) => name.toLowerCase() === repo);
}

function principalsIn(context: ReadContext, events: readonly StoredEvent[]): IssueSharePrincipal[] {
  const names = namesIn(context);
  const people = new Map<string, IssueSharePrincipal>();
  for (const { actor } of events) {
    const { id, kind } = actor;
    const displayName = names.get(id) ?? (kind === "agent" ? "Agent" : NAMELESS);
    people.set(id, { id, kind, displayName });
  }
  return [...people.values()];
}
