import type { TeammateTail } from "@quillmere/schema/bridge/teammates.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { MessagePostedPayload, SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import type { TailDelivery } from "@quillmere/schema/procedures/terminal.ts";
import { tailLists } from "@quillmere/schema/tail.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";

const POSTED = "quillmere.session.message_posted";
const DELIVERED = "quillmere.session.message_delivered";

const { shape } = MessagePostedPayload;
const Text = z.string().catch("");

/** Another computer wrote the message, perhaps another version: each part counts by itself. */
const Posted = z.object({
  sessionId: Text,
  workspaceId: Text,
  messageId: Text,
  text: Text,
  role: shape.role.catch(undefined),
  blocks: understoodList(SessionContentBlock).optional().catch(undefined),
  mentions: shape.mentions.catch(undefined),
  agent: shape.agent.catch(undefined),
  origin: shape.origin.catch(undefined),
  target: shape.target.catch(undefined),
  sentBy: shape.sentBy.catch(undefined),
});
/** Newer versions may know more boundaries: the message is delivered all the same. */
const Boundary = z.custom<SteeringBoundary>((via) => typeof via === "string" && via !== "");
const Delivered = z.object({ messageId: z.string().min(1), via: Boundary });

/** A joined session's events in the lists that a conversation reads. */
export function watchTail(
  events: readonly EventEnvelope[],
): Pick<TeammateTail, "messages" | "deliveries" | "runEvents"> {
  const ofType = (type: string) => events.filter((event) => event.type === type);
  const others = events.filter(
    ({ type }) => type.startsWith("quillmere.session.") && type !== POSTED && type !== DELIVERED,
  );
  return {
    messages: tailLists(ofType(POSTED).map(posted)).messages,
    deliveries: ofType(DELIVERED).flatMap(delivery),
    runEvents: others.map((event) => ({
      ...placeOf(event),
      type: event.type,
      actorPrincipalId: event.actor.id,
      payload: { ...Object(event.payload) },
    })),
  };
}

function posted(event: EventEnvelope): LoggedEvent {
  const payload = Posted.parse(Object(event.payload));
  return {
    ...event,
    type: POSTED,
    payload: { ...payload, messageId: payload.messageId || event.id },
  };
}

function delivery(event: EventEnvelope): TailDelivery[] {
  const read = Delivered.safeParse(event.payload);
  return read.success ? [{ ...placeOf(event), ...read.data }] : [];
}

function placeOf({ id, occurredAt }: EventEnvelope): { eventId: string; occurredAt: string } {
  return { eventId: id, occurredAt };
}
