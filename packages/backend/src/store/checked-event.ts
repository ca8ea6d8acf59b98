import { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { isEventType, type LoggedEvent, payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import { z } from "zod";
import type { Workspace } from "../context.ts";

const OfSession = z.object({ sessionId: z.guid() });

export type CheckedEvent = { event: LoggedEvent } | { id: string | null; reason: string };

/**
 * An event as the log takes it: envelope and payload pass their records, it lives in this
 * workspace, and its time has the one form of the store.
 */
export function checkedEvent(given: unknown, workspace: Workspace, now: number): CheckedEvent {
  const id = idOf(given);
  const { tenantId, workspaceId } = workspace;
  const ingestedAt = new Date(now).toISOString();
  const envelope = EventEnvelope.safeParse({ ...Object(given), tenantId, workspaceId, ingestedAt });
  if (!envelope.success) return { id, reason: firstIssue(envelope.error) };
  // A machine need not know the ids that its workspace has here.
  const inWorkspace = { ...Object(envelope.data.payload), workspaceId };
  const payload = payloadSchemaOf(envelope.data.type)?.safeParse(inWorkspace);
  if (!payload) return { id, reason: `The log knows no event "${envelope.data.type}".` };
  if (!payload.success) return { id, reason: firstIssue(payload.error) };
  const event = {
    ...envelope.data,
    payload: payload.data,
    sessionId: envelope.data.sessionId ?? OfSession.safeParse(payload.data).data?.sessionId,
    occurredAt: new Date(envelope.data.occurredAt).toISOString(),
  };
  return hasItsRecord(event) ? { event } : { id, reason: "The event has no record." };
}

/** True of events whose payload has just passed the record of their type. */
function hasItsRecord(event: EventEnvelope): event is LoggedEvent {
  return isEventType(event.type);
}

function idOf(given: unknown): string | null {
  const id: unknown = Object(given).id;
  return typeof id === "string" ? id : null;
}

function firstIssue(error: z.ZodError): string {
  const [issue] = error.issues;
  return issue
    ? `${issue.path.join(".") || "event"}: ${issue.message}`
    : "The event is not readable.";
}
