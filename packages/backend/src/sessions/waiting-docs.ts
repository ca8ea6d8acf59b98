import type { WaitingMessage } from "@quillmere/schema/procedures/machine/capture.ts";
import type { ReadContext } from "../read-context.ts";
import { savedBody } from "../read-models/docs.ts";
import { namesIn } from "../read-models/names.ts";
import { docsToHand, handedDocId } from "../read-models/session-docs.ts";
import { eventWithId } from "../store/event-log.ts";

/** The docs that a captured session's agent has not heard of yet, as messages for it. */
export function waitingDocs(context: ReadContext, sessionId: string): WaitingMessage[] {
  const { sql } = context;
  return docsToHand(sql, sessionId).flatMap(({ eventId, ...doc }) => {
    const attached = eventWithId(sql, eventId);
    if (!attached) return [];
    return [
      {
        messageId: handedDocId(doc.docEntityId),
        eventId,
        text: savedBody(sql, doc.docEntityId),
        senderPrincipalId: attached.actor.id,
        senderName: namesIn(context).get(attached.actor.id) ?? null,
        doc,
      },
    ];
  });
}
