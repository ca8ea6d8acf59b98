import type {
  HostedImportRequest,
  HostedImportResult,
  HostedIssue,
} from "@quillmere/schema/hosted-import.ts";
import { ItemRef } from "@quillmere/schema/issue-refs.ts";
import { ITEM_STATUS_NAME, type ItemStatus } from "@quillmere/schema/issues.ts";
import type { WriteContext } from "../context.ts";
import { entityIdOf } from "../entity-ids.ts";
import { itemState, itemWithRef } from "../read-models/items.ts";
import { factWithKey } from "../store/event-log.ts";

/**
 * Brings the issues of a hosted workspace into a Local team. Every computer derives the same ids, so
 * that one issue never becomes two; doing it again adds new comments only.
 */
export function importHostedIssues(
  context: WriteContext,
  { workspace, issues }: HostedImportRequest,
): HostedImportResult {
  const result: HostedImportResult = {
    created: [],
    already: [],
    commentsAdded: 0,
    skipped: [],
    unassigned: [],
  };
  const unassigned = new Set<string>();
  const made: HostedIssue[] = [];
  for (const issue of issues) {
    const { ref } = issue;
    const reason = whyNot(context, issue);
    if (reason) {
      result.skipped.push({ ref, reason });
      continue;
    }
    const isNew = itemState(context.sql, idOf(issue)) === undefined;
    if (isNew) {
      createIssue(context, issue, workspace);
      made.push(issue);
      result.created.push(ref);
      if (!issue.assigneePrincipalId && issue.assigneeName) unassigned.add(issue.assigneeName);
    } else result.already.push(ref);
    const added = addComments(context, issue);
    if (!isNew) result.commentsAdded += added;
  }
  // A parent may come after its children.
  for (const issue of made) setParent(context, issue);
  return { ...result, unassigned: [...unassigned] };
}

const idOf = ({ hostedEntityId }: HostedIssue) => entityIdOf("hosted-issue", hostedEntityId);

function whyNot(context: WriteContext, issue: HostedIssue): string | undefined {
  if (!ItemRef.safeParse(issue.ref).success) {
    return "It belongs to a tracker. Connect that here to see it.";
  }
  const holder = itemWithRef(context, issue.ref)?.entityId;
  return holder && holder !== idOf(issue) ? `${issue.ref} is another issue here.` : undefined;
}

function createIssue(context: WriteContext, issue: HostedIssue, workspace: string): void {
  const { ref, title, priority, labels, assigneePrincipalId, project } = issue;
  const itemId = idOf(issue);
  const at = issue.createdAt ? new Date(issue.createdAt).toISOString() : undefined;
  const status = statusOf(issue.status);
  const note = `Brought from ${workspace}${issue.url ? `: ${issue.url}` : "."}`;
  const description = [issue.description, note].filter(Boolean).join("\n\n");
  context.append("quillmere.item.created", { itemId, ref, title, description, status }, { at });
  const links = [
    ...issue.links,
    ...issue.sessions.map(({ url, title: name }) => ({ url, ...(name && { title: name }) })),
  ].slice(0, MAX_LINKS);
  if (labels.length + links.length > 0) {
    context.append("quillmere.item.updated", { itemId, labels, links });
  }
  if (priority !== "none") context.append("quillmere.item.prioritized", { itemId, priority });
  if (assigneePrincipalId) {
    const assignee = { id: assigneePrincipalId, kind: "human" } as const;
    context.append("quillmere.item.assigned", { itemId, assignee });
  }
  if (project?.trim()) {
    const name = project.trim().slice(0, MAX_PROJECT_NAME);
    const projectId = entityIdOf("hosted-project", `${workspace} ${name}`);
    context.append(
      "quillmere.project.created",
      { projectId, name },
      { key: `project:${projectId}` },
    );
    context.append("quillmere.item.project_set", { itemId, projectId });
  }
}

const MAX_LINKS = 50;
const MAX_PROJECT_NAME = 80;

/** By name, as hosted workspaces and their trackers say it. */
function statusOf(name: string): ItemStatus {
  const word = name.trim().toLowerCase();
  for (const status of ["backlog", "doing", "in_review", "done"] as const) {
    if (ITEM_STATUS_NAME[status].toLowerCase() === word || status === word) return status;
  }
  if (/review/.test(word)) return "in_review";
  if (/done|complete|closed|cancel|merged/.test(word)) return "done";
  return /progress|doing|started/.test(word) ? "doing" : "backlog";
}

/** What others wrote is told by the person who brings it, with the writer's name. */
function addComments(context: WriteContext, issue: HostedIssue): number {
  const itemId = idOf(issue);
  let added = 0;
  for (const { commentId, text, authorName, mine, occurredAt } of issue.comments) {
    const key = `hosted-comment:${itemId}:${commentId}`;
    if (text.trim() === "" || factWithKey(context.sql, key)) continue;
    context.append(
      "quillmere.item.comment_posted",
      { itemId, commentId, text: mine ? text : `${authorName ?? "Somebody"}: ${text}` },
      { key, at: new Date(occurredAt).toISOString() },
    );
    added += 1;
  }
  return added;
}

function setParent(context: WriteContext, issue: HostedIssue): void {
  const parentId = issue.parentRef && itemWithRef(context, issue.parentRef)?.entityId;
  if (parentId) context.append("quillmere.item.updated", { itemId: idOf(issue), parentId });
}
