import { randomUUID } from "node:crypto";
import { fromLineDiff } from "@quillmere/doc-text/text-diffs.ts";
import type { DocDetail, DocVersionEntry } from "@quillmere/schema/procedures/docs.ts";
import type { WriteContext } from "../context.ts";
import { noteCorrections } from "../knowledge/note-corrections.ts";
import { openText } from "../knowledge/open-text.ts";
import type { ReadContext } from "../read-context.ts";
import { docVersion, docVersions, needDoc, savedText } from "../read-models/docs.ts";
import { eventWithId } from "../store/event-log.ts";
import { landEdit, liveText, needWritableDoc, writersSince } from "./live-text.ts";

const MOST_CONTRIBUTORS = 100;

interface OfDoc {
  entityId: string;
}

export function docDetail({ sql }: ReadContext, { entityId }: OfDoc): DocDetail {
  const doc = needDoc(sql, entityId);
  const { body, revision } = liveText(sql, entityId);
  const saved = savedText(sql, entityId);
  return { doc, body, revision, version: saved.version, unsaved: body !== saved.body };
}

/** Makes a version of the live text, unless the newest one holds it already. */
export function saveDoc(
  context: WriteContext,
  { entityId: docId }: OfDoc,
): { version: number | null } {
  const { sql, caller } = context;
  needDoc(sql, docId);
  const saved = savedText(sql, docId);
  const { body, revision } = liveText(sql, docId);
  if (body === saved.body) return { version: null };
  const version = saved.version + 1;
  const writers = writersSince(sql, docId, saved.revision).slice(0, MOST_CONTRIBUTORS);
  const contributors = writers.length > 0 ? writers : [caller.principalId];
  context.append("quillmere.doc.version_saved", { docId, version, revision, body, contributors });
  noteCorrections(context, { docId, version, body, contributors });
  return { version };
}

/** Puts an earlier version back, for everybody who writes in the doc. Nothing unsaved is lost. */
export function restoreVersion(
  context: WriteContext,
  { entityId: docId, version: restoredFrom }: OfDoc & { version: number },
): null {
  const { sql, caller } = context;
  needWritableDoc(sql, docId);
  const { body } = versionText(context, { entityId: docId, version: restoredFrom });
  saveDoc(context, { entityId: docId });
  const live = liveText(sql, docId);
  const op = fromLineDiff(live.body, body);
  const revision = landEdit(context, docId, live, {
    op,
    clientOpId: `restore-${randomUUID()}`,
  });
  context.append("quillmere.doc.version_saved", {
    docId,
    version: savedText(sql, docId).version + 1,
    revision,
    body,
    restoredFrom,
    contributors: [caller.principalId],
  });
  return null;
}

export function nameVersion(
  context: WriteContext,
  { entityId: docId, version, name }: OfDoc & { version: number; name: string | null },
): null {
  needDoc(context.sql, docId);
  if (docVersion(context.sql, docId, version).name !== name) {
    context.append("quillmere.doc.version_named", { docId, version, name });
  }
  return null;
}

export function versionList({ sql }: ReadContext, { entityId }: OfDoc): DocVersionEntry[] {
  needDoc(sql, entityId);
  return docVersions(sql, entityId);
}

export function versionText(
  { sql }: ReadContext,
  { entityId, version }: OfDoc & { version: number },
): { body: string } {
  needDoc(sql, entityId);
  const event = eventWithId(sql, docVersion(sql, entityId, version).eventId);
  const isText =
    event?.type === "quillmere.doc.created" || event?.type === "quillmere.doc.version_saved";
  return { body: isText ? openText(sql, entityId, event.payload.body) : "" };
}
