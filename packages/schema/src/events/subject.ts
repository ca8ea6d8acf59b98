import type { LoggedEvent } from "./types.ts";

/** The objects that an event names. Most name one; a link names both of its ends. */
export interface EventSubject {
  itemId?: string;
  docId?: string;
  sessionId?: string;
  projectId?: string;
  teamId?: string;
}

/**
 * What an event is about. Its session may stand in the envelope alone. A name that no record has any
 * more stops this from compiling.
 */
export function eventSubject({
  payload,
  sessionId,
}: Pick<LoggedEvent, "payload" | "sessionId">): EventSubject {
  return {
    itemId: "itemId" in payload ? payload.itemId : undefined,
    docId: "docId" in payload ? payload.docId : undefined,
    sessionId: sessionId ?? ("sessionId" in payload ? payload.sessionId : undefined),
    projectId: "projectId" in payload ? (payload.projectId ?? undefined) : undefined,
    teamId: "teamId" in payload ? (payload.teamId ?? undefined) : undefined,
  };
}
