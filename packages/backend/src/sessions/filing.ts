import type { WriteContext } from "../context.ts";
import { openSession } from "../read-models/session-lookup.ts";

/** Gives a session a name of its own; null brings the automatic title back. */
export function renameSession(
  context: WriteContext,
  { sessionId, name }: { sessionId: string; name: string | null },
): null {
  const state = openSession(context, sessionId);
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
