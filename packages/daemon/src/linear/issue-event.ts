import { eventId } from "@quillmere/capture/event-id.ts";
import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import type { IssuePriority, IssueStatusCategory } from "@quillmere/schema/issues.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import type { LinearIssue } from "./linear-api.ts";

/** By Linear's number. */
const PRIORITIES: readonly IssuePriority[] = ["none", "urgent", "high", "normal", "low"];

const CATEGORIES = new Map<string, IssueStatusCategory>([
  ["triage", "triage"],
  ["backlog", "backlog"],
  ["unstarted", "todo"],
  ["started", "in_progress"],
  ["completed", "done"],
  ["canceled", "canceled"],
]);

/** One version of an issue. Reading it again gives the same event, which the log knows. */
export function issueEvent(
  issue: LinearIssue,
  connectionId: string,
  {
    tenantId,
    workspaceId,
    principalId,
  }: Readonly<Record<"tenantId" | "workspaceId" | "principalId", string>>,
): NewEvent {
  const occurredAt = new Date(issue.updatedAt).toISOString();
  const sourceId = `${issue.id}:${occurredAt}`;
  const { assignee, project } = issue;
  const payload: PayloadOf<"quillmere.tracker.issue_synced"> = {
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
    updatedAt: occurredAt,
    ...(issue.archivedAt && { archived: true }),
    project: project
      ? {
          externalId: project.id,
          name: project.name,
          ...(project.color && { color: project.color }),
        }
      : null,
  };
  return {
    id: eventId(Date.parse(occurredAt), 0, "linear", sourceId),
    tenantId,
    source: "linear",
    sourceId,
    type: "quillmere.tracker.issue_synced",
    actor: { id: principalId, kind: "human" },
    occurredAt,
    payload,
    securable: { kind: "workspace", id: workspaceId },
    workspaceId,
  };
}
