import { eventId } from "@quillmere/capture/event-id.ts";
import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";
import type { IssuePriority, IssueStatusCategory } from "@quillmere/schema/issues.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import type { LinearConnection } from "./connection.ts";
import type { LinearIssue } from "./linear-api.ts";

/** Linear writes a priority as its place in this list. */
const PRIORITIES: readonly IssuePriority[] = ["none", "urgent", "high", "normal", "low"];

const CATEGORIES = new Map<string, IssueStatusCategory>([
  ["triage", "triage"],
  ["backlog", "backlog"],
  ["unstarted", "todo"],
  ["started", "in_progress"],
  ["completed", "done"],
  ["canceled", "canceled"],
  ["duplicate", "canceled"],
]);

type Identity = Readonly<Record<"tenantId" | "workspaceId" | "principalId", string>>;

/** Says who the person is at Linear: what is assigned to them there is theirs here. */
export function connectionEvent(
  { connectionId, account }: LinearConnection,
  identity: Identity,
  now: number,
): NewEvent {
  const payload: Told<"quillmere.tracker.connection_created"> = {
    connectionId,
    provider: "linear",
    credentialRef: "this-device",
    credentialKind: "api_key",
    viewer: account,
  };
  const occurredAt = new Date(now).toISOString();
  const sourceId = `connection:${connectionId}:${account.id}`;
  const type = "quillmere.tracker.connection_created";
  return linearEvent(type, payload, { occurredAt, sourceId }, identity);
}

/** One version of an issue. Reading it again gives the same event, which the log knows. */
export function issueEvent(issue: LinearIssue, connectionId: string, identity: Identity): NewEvent {
  const payload = issuePayload(issue, connectionId);
  const { updatedAt: occurredAt } = payload;
  const sourceId = `${issue.id}:${occurredAt}`;
  const type = "quillmere.tracker.issue_synced";
  return linearEvent(type, payload, { occurredAt, sourceId }, identity);
}

/** What an issue at Linear is here. */
export function issuePayload(
  issue: LinearIssue,
  connectionId: string,
): PayloadOf<"quillmere.tracker.issue_synced"> {
  const { assignee, project } = issue;
  return {
    provider: "linear",
    connectionId,
    externalId: issue.id,
    key: issue.identifier.toUpperCase(),
    title: issue.title || issue.identifier,
    description: issue.description || null,
    statusName: issue.state.name,
    statusCategory: CATEGORIES.get(issue.state.type) ?? "backlog",
    priority: PRIORITIES[issue.priority] ?? "none",
    priorityLabel: issue.priorityLabel,
    labels: issue.labels.nodes.map(({ name }) => name),
    assignee: assignee
      ? {
          id: assignee.id,
          displayName: assignee.displayName,
          ...(assignee.email && { email: assignee.email }),
        }
      : null,
    scope: issue.team.key,
    url: issue.url,
    createdAt: new Date(issue.createdAt).toISOString(),
    updatedAt: new Date(issue.updatedAt).toISOString(),
    ...(issue.archivedAt && { archived: true }),
    project: project
      ? {
          externalId: project.id,
          name: project.name,
          ...(project.color && { color: project.color }),
        }
      : null,
  };
}

type Told<Type extends EventType> = Omit<PayloadOf<Type>, "workspaceId">;

function linearEvent<Type extends EventType>(
  type: Type,
  payload: Told<Type>,
  { occurredAt, sourceId }: { occurredAt: string; sourceId: string },
  { tenantId, workspaceId, principalId }: Identity,
): NewEvent {
  return {
    id: eventId(Date.parse(occurredAt), 0, "linear", sourceId),
    tenantId,
    workspaceId,
    source: "linear",
    sourceId,
    type,
    occurredAt,
    actor: { id: principalId, kind: "human" },
    payload: { ...payload, workspaceId },
    securable: { kind: "workspace", id: workspaceId },
  };
}
