import { randomUUID } from "node:crypto";
import { ITEM_STATUS_NAME } from "@quillmere/schema/issues.ts";
import type { PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { WriteContext } from "../context.ts";
import { mentionsIn } from "../mentions.ts";
import type { ItemState } from "../read-models/item-state.ts";
import { itemState, openItem } from "../read-models/items.ts";
import { mentionablePeople } from "../read-models/names.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { notFound, Refusal } from "../refusal.ts";
import type { Procedures } from "../routers/procedures.ts";
import { trackersTakingChanges } from "../trackers/takes-changes.ts";
import { newRef } from "./new-ref.ts";

type Input<Path extends keyof Procedures> = PathInput<Procedures, Path>;

const TRACKERS = new Map([
  ["linear", "Linear"],
  ["jira", "Jira"],
  ["github", "GitHub"],
]);

export function createItem(
  context: WriteContext,
  { title, projectEntityId: projectId, teamEntityId: teamId }: Input<"items.create">,
): { entityId: string; ref: string } {
  const itemId = randomUUID();
  const ref = newRef(context);
  context.append("quillmere.item.created", { itemId, ref, title, status: "backlog" });
  if (projectId) context.append("quillmere.item.project_set", { itemId, projectId });
  if (teamId) context.append("quillmere.item.team_set", { itemId, teamId });
  return { entityId: itemId, ref };
}

export function updateItem(
  context: WriteContext,
  { entityId: itemId, status, title, description }: Input<"items.update">,
): null {
  const known = factsToChange(context, itemId);
  if (status && ITEM_STATUS_NAME[status] !== known.status?.value.name) {
    context.append("quillmere.item.status_changed", { itemId, status });
  }
  if (title !== undefined && title !== known.title?.value) {
    context.append("quillmere.item.updated", { itemId, title });
  }
  if (description !== undefined && description !== (known.description?.value ?? "")) {
    context.append("quillmere.item.updated", { itemId, description });
  }
  return null;
}

export function assignItem(
  context: WriteContext,
  { entityId: itemId, assigneePrincipalId: id }: Input<"items.assign">,
): null {
  const { assignee } = factsToChange(context, itemId);
  needMember(context, id);
  if ((assignee?.value?.id ?? null) !== id) {
    context.append("quillmere.item.assigned", {
      itemId,
      assignee: id ? { id, kind: "human" } : null,
    });
  }
  return null;
}

/** Refuses an assignee who is no member of the workspace. */
export function needMember(
  { workspace }: Pick<WriteContext, "workspace">,
  id: string | null,
): void {
  if (id === null || workspace.members.some(({ principalId }) => principalId === id)) return;
  throw new Refusal("BAD_REQUEST", "Only members of this workspace can take an issue.");
}

export function prioritizeItem(
  context: WriteContext,
  { entityId: itemId, priority }: Input<"items.prioritize">,
): null {
  const known = factsToChange(context, itemId).priority?.value.level ?? "none";
  if (known !== priority) context.append("quillmere.item.prioritized", { itemId, priority });
  return null;
}

export function setItemProject(
  context: WriteContext,
  { entityId: itemId, projectEntityId: projectId }: Input<"items.setProject">,
): null {
  const known = factsToChange(context, itemId).projectId?.value ?? null;
  if (known !== projectId) context.append("quillmere.item.project_set", { itemId, projectId });
  return null;
}

export function setItemTeam(
  context: WriteContext,
  { entityId: itemId, teamEntityId: teamId }: Input<"items.setTeam">,
): null {
  const known = factsToChange(context, itemId).teamId?.value ?? null;
  if (known !== teamId) context.append("quillmere.item.team_set", { itemId, teamId });
  return null;
}

/** One that is gone already counts as removed. A ticket stays in its tracker, and does not come back. */
export function removeItem(context: WriteContext, { entityId }: Input<"items.remove">): null {
  const item = openItem(context, entityId);
  if (!item) return null;
  context.append("quillmere.item.deleted", { itemId: entityId, ref: item.ref });
  return null;
}

export function commentOnItem(
  context: WriteContext,
  { entityId, text }: Input<"items.comment">,
): null {
  const item = openItem(context, entityId);
  if (!item) throw notFound();
  if (item.ticket) {
    throw new Refusal("PRECONDITION_FAILED", "Comments on a synced issue live in its tracker.");
  }
  const mentions = mentionsIn(text, mentionablePeople(context));
  context.append("quillmere.item.comment_posted", {
    itemId: entityId,
    commentId: randomUUID(),
    text,
    ...(mentions.length > 0 && { mentions }),
  });
  return null;
}

/** Makes an issue the one that a session works on. */
export function linkSession(
  context: WriteContext,
  { entityId: itemId, sessionId }: Input<"items.linkSession">,
): null {
  const item = openItem(context, itemId);
  const session = openSession(context, sessionId);
  if (!item) throw notFound();
  if (item.ticket) {
    throw new Refusal("BAD_REQUEST", "Only issues kept in Quillmere can take a session.");
  }
  if (session.itemId?.value !== itemId) {
    const agent = session.created?.agent;
    context.append("quillmere.item.session_linked", { itemId, sessionId, agent });
  }
  return null;
}

/** What is known of an issue that the caller may change: a write that changes nothing writes nothing. */
function factsToChange(context: WriteContext, itemId: string): ItemState["facts"] {
  const state = openItem(context, itemId) && itemState(context.sql, itemId);
  if (!state) throw notFound();
  if (state.provider && !trackersTakingChanges(context).has(state.provider)) {
    const tracker = TRACKERS.get(state.provider) ?? "its tracker";
    throw new Refusal("PRECONDITION_FAILED", `This issue belongs to ${tracker}. Change it there.`);
  }
  return state.facts;
}
