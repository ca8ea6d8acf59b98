import { ASSISTANT_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { ObjectVisibility } from "@quillmere/schema/events/visibility.ts";
import type { SessionSharingView } from "@quillmere/schema/procedures/session-records.ts";
import type { WriteContext } from "../context.ts";
import { pruneDocs } from "../knowledge/write-doc.ts";
import type { ReadContext } from "../read-context.ts";
import { type FoldedSession, titleOf } from "../read-models/folded-session.ts";
import { namesIn } from "../read-models/names.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { grantedReaders } from "../read-models/session-readers.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { Refusal } from "../refusal.ts";
import { hasRole, needRole } from "../rights/session-roles.ts";

interface OneReader {
  sessionId: string;
  principalId: string;
}

/** Who can open a session, who let them in, and whether the caller may change that. */
export function sharingView(context: ReadContext, sessionId: string): SessionSharingView {
  const { sql } = context;
  const state = openSession(context, sessionId);
  const rootId = state.created?.rootSessionId;
  const root = rootId ? (foldedSession(sql, rootId) ?? state) : state;
  const names = namesIn(context);
  const named = (principalId: string) => ({ principalId, name: names.get(principalId) ?? null });
  const starter = root.created;
  const granted = grantedReaders(sql, rootId ?? sessionId)
    .filter(({ principal_id }) => principal_id !== starter?.starterId)
    .map(({ principal_id, changed_by, changed_at: grantedAt }) => {
      return { ...named(principal_id), starter: false, grantedBy: named(changed_by), grantedAt };
    });
  return {
    scope: root.visibility?.value ?? "workspace",
    grantedTo: starter
      ? [
          { ...named(starter.starterId), starter: true, grantedBy: null, grantedAt: starter.at },
          ...granted,
        ]
      : granted,
    canChange:
      !rootId && starter?.agent !== ASSISTANT_AGENT && hasRole(context, "sharer", sessionId),
    inheritsFrom: rootId ? { sessionId: rootId, title: titleOf(root) } : null,
    startedBy: starter ? named(starter.starterId) : null,
  };
}

export function setVisibility(
  context: WriteContext,
  { sessionId, scope }: { sessionId: string; scope: ObjectVisibility },
): null {
  const state = needRightToShare(context, sessionId);
  if ((state.visibility?.value ?? "workspace") !== scope) {
    context.append("quillmere.session.visibility_set", { sessionId, scope });
    pruneDocs(context, (cited) => isAnyIn(context, sessionId, cited));
  }
  return null;
}

/** Whether any of the events belongs to a session or to one of its subagents. */
function isAnyIn({ sql }: ReadContext, sessionId: string, eventIds: string[]): boolean {
  const found = sql.get`
    SELECT 1 FROM (SELECT DISTINCT value AS id FROM json_each(${JSON.stringify(eventIds)}))
      JOIN events USING (id) LEFT JOIN session_rows USING (session_id)
    WHERE ${sessionId} IN (session_id, root_id) LIMIT 1`;
  return found !== undefined;
}

export function grantAccess(context: WriteContext, { sessionId, principalId }: OneReader): null {
  needRightToShare(context, sessionId);
  if (!isGranted(context, sessionId, principalId)) {
    context.append("quillmere.session.access_granted", { sessionId, principalId });
  }
  return null;
}

export function revokeAccess(context: WriteContext, { sessionId, principalId }: OneReader): null {
  const state = needRightToShare(context, sessionId);
  if (state.created?.starterId === principalId) {
    throw new Refusal("BAD_REQUEST", "The person who started a session always has access.");
  }
  if (isGranted(context, sessionId, principalId)) {
    context.append("quillmere.session.access_revoked", { sessionId, principalId });
  }
  return null;
}

function isGranted({ sql }: WriteContext, sessionId: string, principalId: string): boolean {
  return grantedReaders(sql, sessionId).some((reader) => reader.principal_id === principalId);
}

function needRightToShare(context: WriteContext, sessionId: string): FoldedSession {
  const state = openSession(context, sessionId);
  if (state.created?.rootSessionId) {
    throw new Refusal("BAD_REQUEST", "This session follows the one that started it.");
  }
  if (state.created?.agent === ASSISTANT_AGENT) {
    throw new Refusal("BAD_REQUEST", "A conversation with Wendrel stays with its person.");
  }
  needRole(context, "sharer", sessionId);
  return state;
}
