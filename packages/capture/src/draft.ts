import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { eventId } from "./event-id.ts";

/** An event that does not know yet in which workspaces it will stand. */
export interface Draft {
  id: string;
  source: string;
  sourceId: string;
  type: EventType;
  occurredAt: string;
  session: string;
  /** The top of a tree of subagents: its readers may read this too. */
  root: string;
  payload: Readonly<Record<string, unknown>>;
  /**
   * In a session that a run began: whether the event is for the workspaces with copies, or for the one that
   * sent the run.
   */
  isCopy?: boolean;
}

/** Whose log an event goes to. */
export interface Workspace {
  tenantId: string;
  workspaceId: string;
  principalId: string;
}

/** Where an event stands in its session. */
interface DraftPlace {
  /** Names the fact: unique in the session. */
  key: string;
  ms: number;
  /** Among the events of the same millisecond. */
  place?: number;
}

export function draftOf<Type extends EventType>(
  { session, harness, root }: { session: string; harness: string; root: string },
  type: Type,
  { key, ms, place = 0 }: DraftPlace,
  payload: Partial<PayloadOf<Type>>,
): Draft {
  const sourceId = `${session}:${key}`;
  return {
    id: eventId(ms, place, harness, sourceId),
    source: harness,
    sourceId,
    type,
    occurredAt: new Date(ms).toISOString(),
    session,
    root,
    payload: { sessionId: session, ...payload },
  };
}

export function eventFor(
  draft: Draft,
  { tenantId, workspaceId, principalId }: Workspace,
): NewEvent {
  const { id, source, sourceId, type, occurredAt, session, root, payload } = draft;
  return {
    id,
    tenantId,
    source,
    sourceId,
    type,
    actor: { id: principalId, kind: "human" },
    occurredAt,
    payload: { ...payload, workspaceId },
    securable: { kind: "session", id: root },
    workspaceId,
    sessionId: session,
  };
}
