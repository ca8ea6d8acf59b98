import type { WriteContext } from "../context.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { Refusal } from "../refusal.ts";

/** Gives a session a name of its own; null brings the automatic title back. */
export function renameSession(
  context: WriteContext,
  { sessionId, name }: { sessionId: string; name: string | null },
): null {
  const state = openSession(context, sessionId);
  const { principalId, isAdmin } = context.caller;
  const row = context.sql.get`
    SELECT 1 FROM participants WHERE session_id = ${sessionId} AND principal_id = ${principalId}`;
  if (!row && !isAdmin) {
    throw new Refusal("FORBIDDEN", "Only people who take part in this session can rename it.");
  }
  if ((state.name?.value ?? null) !== name) {
    context.append("quillmere.session.named", { sessionId, name });
  }
  return null;
}

export function setProject(
  context: WriteContext,
  { sessionId, projectEntityId: projectId }: { sessionId: string; projectEntityId: string | null },
): null {
  const state = openSession(context, sessionId);
  if ((state.projectId?.value ?? null) !== projectId) {
    context.append("quillmere.session.project_set", { sessionId, projectId });
  }
  return null;
}

export function setTeam(
  context: WriteContext,
  { sessionId, teamEntityId: teamId }: { sessionId: string; teamEntityId: string | null },
): null {
  const state = openSession(context, sessionId);
  if ((state.teamId?.value ?? null) !== teamId) {
    context.append("quillmere.session.team_set", { sessionId, teamId });
  }
  return null;
}
