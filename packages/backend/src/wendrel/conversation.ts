import { ASSISTANT_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { RecordedMessage } from "@quillmere/schema/procedures/wendrel.ts";
import type { ReadContext } from "../read-context.ts";
import { startedByCaller } from "../read-models/session-access.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { notFound } from "../refusal.ts";
import { eventAt, messagePlaces } from "../store/event-log.ts";

/** A conversation is there for the person who holds it, and for nobody else. */
export function needConversation(
  context: Pick<ReadContext, "sql" | "caller">,
  sessionId: string,
): void {
  const { created } = openSession(context, sessionId);
  if (created?.agent !== ASSISTANT_AGENT || !startedByCaller(context, sessionId)) throw notFound();
}

export function recordedMessages(
  context: ReadContext,
  { sessionId }: { sessionId: string },
): RecordedMessage[] {
  needConversation(context, sessionId);
  return messagePlaces(context.sql, sessionId).flatMap((arrival): RecordedMessage[] => {
    const event = eventAt(context.sql, arrival);
    if (event?.type !== "quillmere.session.message_posted") return [];
    const { text, role, messageId, wendrel } = event.payload;
    const payload = { text, role, messageId, wendrel };
    return [
      { id: event.id, occurredAt: event.occurredAt, actorPrincipalId: event.actor.id, payload },
    ];
  });
}
