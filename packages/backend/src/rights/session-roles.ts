import type { ReadContext } from "../read-context.ts";
import { isNative } from "../read-models/folded-session.ts";
import { canOpenSession, isOwnSession } from "../read-models/session-access.ts";
import { grantedReaders } from "../read-models/session-readers.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { notFound, Refusal } from "../refusal.ts";

export type Asker = Pick<ReadContext, "sql" | "caller">;

/**
 * What somebody may be in a session. Its starter is all of them, and the starter of a session that the
 * store does not know yet is whoever tells of it first.
 */
export type SessionRole = "reader" | "participant" | "steerer" | "sharer" | "starter";

const REFUSALS: Readonly<Record<Exclude<SessionRole, "reader">, string>> = {
  participant: "Only people who take part in this session can rename it.",
  steerer: "Only the person who started this session, and people they let in, can steer its agent.",
  sharer: "Only the person who started this session, or an admin, can change who sees it.",
  starter: "Only the person who started this session can do this.",
};

export function needRole(asker: Asker, role: SessionRole, sessionId: string): void {
  if (!hasRole(asker, role, sessionId)) throw withoutRole(role);
}

export function withoutRole(role: SessionRole): Refusal {
  return role === "reader" ? notFound() : new Refusal("FORBIDDEN", REFUSALS[role]);
}

export function hasRole(asker: Asker, role: SessionRole, sessionId: string): boolean {
  if (isOwnSession(asker, sessionId)) return true;
  if (role === "starter" || !canOpenSession(asker, sessionId)) return false;
  if (role === "reader") return true;
  if (role === "steerer") return isLetSteer(asker, sessionId);
  return asker.caller.isAdmin || (role === "participant" && takesPart(asker, sessionId));
}

/**
 * An agent works with its person's rights on their computer, so reading is not enough: the starter let
 * them in, or they follow the session live and may steer it. An agent in its person's own terminal
 * hears every reader for as long as that person agrees to it.
 */
function isLetSteer({ sql, caller }: Asker, sessionId: string): boolean {
  const state = foldedSession(sql, sessionId);
  if (!state?.created) return false;
  if (caller.steers === sessionId) return true;
  if (!isNative(state) && state.consent?.value.length) return true;
  const { starterId, rootSessionId = sessionId } = state.created;
  return grantedReaders(sql, rootSessionId).some(
    ({ principal_id, changed_by }) =>
      principal_id === caller.principalId && changed_by === starterId,
  );
}

function takesPart({ sql, caller }: Asker, sessionId: string): boolean {
  const row = sql.get`
    SELECT 1 FROM participants
    WHERE session_id = ${sessionId} AND principal_id = ${caller.principalId}`;
  return row !== undefined;
}
