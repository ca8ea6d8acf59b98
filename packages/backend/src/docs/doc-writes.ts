import { randomUUID } from "node:crypto";
import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import type { WriteContext } from "../context.ts";
import { childrenOf, needDoc } from "../read-models/docs.ts";
import { itemWithRef } from "../read-models/items.ts";
import { needOpenSession } from "../read-models/session-access.ts";
import { sessionsWithDoc } from "../read-models/session-docs.ts";
import { notFound, Refusal } from "../refusal.ts";

interface OfDoc {
  entityId: string;
}

interface Places {
  teamEntityId?: string | null;
  projectEntityId?: string | null;
  parentEntityId?: string | null;
}

export function createDoc(
  context: WriteContext,
  { title, teamEntityId, projectEntityId }: { title: string } & Places,
): DocRecord {
  const docId = randomUUID();
  const place = { projectId: projectEntityId ?? undefined, teamId: teamEntityId ?? undefined };
  context.append("quillmere.doc.created", { docId, title, body: "", ...place });
  return needDoc(context.sql, docId);
}

export function updateDoc(
  context: WriteContext,
  { entityId: docId, title, ...places }: OfDoc & { title?: string } & Places,
): DocRecord {
  const { sql } = context;
  const known = needDoc(sql, docId);
  const { teamEntityId: teamId, projectEntityId: projectId, parentEntityId: parentDocId } = places;
  if (parentDocId) needFreeParent(context, docId, parentDocId);
  const wanted = { title, teamId, projectId, parentDocId };
  const { teamEntityId, projectEntityId, parentEntityId } = known;
  const before: typeof wanted = {
    title: known.title,
    teamId: teamEntityId,
    projectId: projectEntityId,
    parentDocId: parentEntityId,
  };
  const changes = Object.entries(wanted).filter(
    ([name, value]) => value !== undefined && value !== Reflect.get(before, name),
  );
  if (changes.length === 0) return known;
  context.append("quillmere.doc.updated", { docId, ...Object.fromEntries(changes) });
  return needDoc(sql, docId);
}

/** Docs nest one level deep. */
function needFreeParent({ sql }: WriteContext, docId: string, parentId: string): void {
  const parent = needDoc(sql, parentId);
  if (parentId === docId) throw new Refusal("BAD_REQUEST", "A doc cannot lie under itself.");
  if (parent.parentEntityId) {
    throw new Refusal("BAD_REQUEST", `“${parent.title}” lies under another doc itself.`);
  }
  if (childrenOf(sql, docId).length > 0) {
    throw new Refusal("BAD_REQUEST", "This doc has pages under it. Move those first.");
  }
}

export function archiveDoc(
  context: WriteContext,
  { entityId: docId, archived }: OfDoc & { archived: boolean },
): DocRecord {
  const known = needDoc(context.sql, docId);
  if (known.archived === archived) return known;
  context.append("quillmere.doc.archived", { docId, archived });
  return needDoc(context.sql, docId);
}

/** Leaves no trace of the doc in lists, sessions and links. */
export function removeDoc(context: WriteContext, { entityId: docId }: OfDoc): null {
  const { sql } = context;
  const { title } = needDoc(sql, docId);
  for (const { entityId } of childrenOf(sql, docId)) {
    context.append("quillmere.doc.updated", { docId: entityId, parentDocId: null });
  }
  for (const sessionId of sessionsWithDoc(sql, docId)) {
    context.append("quillmere.session.doc_detached", { sessionId, docId });
  }
  context.append("quillmere.doc.deleted", { docId, title });
  return null;
}

export function linkIssue(
  context: WriteContext,
  { entityId: docId, ref, linked }: OfDoc & { ref: string; linked: boolean },
): DocRecord {
  const known = needDoc(context.sql, docId);
  if (linked && !itemWithRef(context, ref)) throw notFound();
  if (known.linkedIssues.includes(ref) === linked) return known;
  context.append("quillmere.doc.issue_linked", { docId, ref, linked });
  return needDoc(context.sql, docId);
}

export function linkSession(
  context: WriteContext,
  { entityId: docId, sessionId: id, linked }: OfDoc & { sessionId: string; linked: boolean },
): DocRecord {
  const known = needDoc(context.sql, docId);
  const sessionId = id.toLowerCase();
  if (linked) needOpenSession(context, sessionId);
  if (known.linkedSessions.includes(sessionId) === linked) return known;
  // The event belongs to the doc: it must not pass for something that the session did.
  context.append("quillmere.doc.session_linked", { docId, sessionId, linked });
  return needDoc(context.sql, docId);
}
