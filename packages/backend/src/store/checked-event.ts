import { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { isEventType, type LoggedEvent, payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import { z } from "zod";
import type { Workspace } from "../read-context.ts";

/** What the log itself does not know: a machine need not know the ids that its workspace has here. */
const GivenEnvelope = EventEnvelope.omit({
  tenantId: true,
  workspaceId: true,
  ingestedAt: true,
  payload: true,
});

const OfSession = z.object({ sessionId: z.guid() });

/** As "2026-11-04T09:30:12.000Z": all times of the store have this length and compare as text. */
const TIME_LENGTH = 24;

export type CheckedEvent = { event: LoggedEvent } | { id: string | null; reason: string };

/**
 * An event as the log takes it: envelope and payload pass their records, it lives in this
 * workspace, and its time has the one form of the store.
 */
export function checkedEvent(given: unknown, workspace: Workspace, now: number): CheckedEvent {
  const { tenantId, workspaceId } = workspace;
  const envelope = GivenEnvelope.safeParse(given);
  if (!envelope.success) return { id: idOf(given), reason: firstIssue(envelope.error) };
  const { id, type } = envelope.data;
  const { payload: told }: Record<string, unknown> = Object(given);
  const payload = payloadSchemaOf(type)?.safeParse({ ...Object(told), workspaceId });
  if (!payload) return { id, reason: `The log knows no event "${type}".` };
  if (!payload.success) return { id, reason: firstIssue(payload.error) };
  const ofSession = OfSession.safeParse(payload.data).data?.sessionId;
  const sessionId = envelope.data.sessionId ?? ofSession;
  // Who may write is decided by the one, and what changes by the other.
  if ((ofSession ?? sessionId) !== sessionId) {
    return { id, reason: "The event names two sessions." };
  }
  const event = {
    ...envelope.data,
    tenantId,
    workspaceId,
    ingestedAt: new Date(now).toISOString(),
    payload: payload.data,
    sessionId,
    occurredAt: storeTime(envelope.data.occurredAt),
  };
  return hasItsRecord(event) ? { event } : { id, reason: "The event has no record." };
}

export function storeTime(time: string): string {
  const isStores = time.length === TIME_LENGTH && time.endsWith("Z");
  return isStores ? time : new Date(time).toISOString();
}

/** True of events whose payload has just passed the record of their type. */
function hasItsRecord(event: EventEnvelope): event is LoggedEvent {
  return isEventType(event.type);
}

function idOf(given: unknown): string | null {
  const { id }: Record<string, unknown> = Object(given);
  return typeof id === "string" ? id : null;
}

function firstIssue(error: z.ZodError): string {
  const [issue] = error.issues;
  return issue
    ? `${issue.path.join(".") || "event"}: ${issue.message}`
    : "The event is not readable.";
}
