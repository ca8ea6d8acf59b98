import type { SessionDocText } from "@quillmere/schema/procedures/machine/runtimes.ts";
import type {
  SessionDocRow,
  SessionKnowledgeState,
} from "@quillmere/schema/procedures/session-records.ts";
import type { WriteContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { conclusionOf } from "../read-models/conclusions.ts";
import { savedBody } from "../read-models/docs.ts";
import { isNative } from "../read-models/folded-session.ts";
import { sessionIsLive } from "../read-models/liveness.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { docsCiting, docsOfSession, docTitle } from "../read-models/session-docs.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { notFound } from "../refusal.ts";
import { needRole } from "../rights/session-roles.ts";
import { hears } from "./waiting-messages.ts";

interface Attachment {
  sessionId: string;
  docEntityId: string;
}

/** What a session's agent gets at its start. */
export function docTexts(
  context: ReadContext,
  { sessionId }: { sessionId: string },
): SessionDocText[] {
  openSession(context, sessionId);
  return docsOfSession(context.sql, sessionId).map((doc) => {
    return { ...doc, text: savedBody(context.sql, doc.docEntityId) };
  });
}

/** Lets a session's agent work from a doc: now when a run of ours or its hooks can hand it over. */
export function attachDoc(
  context: WriteContext,
  { sessionId, docEntityId: docId, mode }: Attachment & { mode: SessionDocRow["mode"] },
): { docs: SessionDocRow[]; delivery: "now" | "next_start" } {
  const state = openSession(context, sessionId);
  if (docTitle(context.sql, docId) === undefined) throw notFound();
  context.append("quillmere.session.doc_attached", { sessionId, docId, mode });
  const { sql, now } = context;
  const isSent = sessionIsLive(sql, sessionId, now) && (isNative(state) || hears(sql, sessionId));
  return { docs: docsOfSession(sql, sessionId), delivery: isSent ? "now" : "next_start" };
}

export function detachDoc(
  context: WriteContext,
  { sessionId, docEntityId: docId }: Attachment,
): SessionDocRow[] {
  openSession(context, sessionId);
  needRole(context, "steerer", sessionId);
  const attached = docsOfSession(context.sql, sessionId);
  if (attached.some(({ docEntityId }) => docEntityId === docId)) {
    context.append("quillmere.session.doc_detached", { sessionId, docId });
  }
  return docsOfSession(context.sql, sessionId);
}

/** What knowledge has of each session, in the order asked. */
export function knowledgeStates(
  context: ReadContext,
  { sessionIds }: { sessionIds: string[] },
): SessionKnowledgeState[] {
  return sessionIds.map((sessionId) => {
    const isSeen = canOpenSession(context, sessionId);
    const { distillate } = isSeen ? conclusionOf(context.sql, sessionId) : {};
    return {
      sessionId,
      docs: isSeen ? docsCiting(context.sql, sessionId).length : 0,
      summary: distillate ? SUMMARY[distillate.status] : "waiting",
    };
  });
}

/** A model abstains when a session holds too little to conclude. */
const SUMMARY = { ok: "summarized", abstain: "too_short" } as const;
