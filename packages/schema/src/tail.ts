import type { AgentSentBy } from "./delivery.ts";
import type { MessageSentBy, SessionContentBlock } from "./events/messages.ts";
import type { EventType, LoggedEvent } from "./events/types.ts";
import type { TailAnswer, TailMessage } from "./procedures/terminal.ts";

type EventOf<Type extends EventType> = Extract<LoggedEvent, { type: Type }>;
type Posted = EventOf<"quillmere.session.message_posted">;
type TailLists = Pick<TailAnswer, "messages" | "deliveries" | "interrupts" | "runEvents">;

/** What a store knows besides the events themselves; a copy that travelled alone has none of it. */
export interface TailKnowledge {
  /** The whole input of a call that capture had clipped. */
  restoredInput?(toolUseId: string): unknown;
  /** The sending agent as far as the reader may see it. */
  senderOf?(sentBy: MessageSentBy): AgentSentBy;
  machineName?(runtimeId: string): string | undefined;
}

/** The run events that a conversation reads; others never leave the log. */
const RUN_EVENTS: ReadonlySet<EventType> = new Set<EventType>([
  "quillmere.session.run_requested",
  "quillmere.session.run_declined",
  "quillmere.session.run_notice",
  "quillmere.session.run_started",
  "quillmere.session.run_ended",
  "quillmere.session.run_mode_changed",
  "quillmere.session.run_background",
  "quillmere.session.stop_requested",
  "quillmere.session.command_issued",
  "quillmere.session.permission_requested",
  "quillmere.session.permission_resolved",
]);

/** Every type of event that shows in a conversation. */
export const TAIL_EVENTS: ReadonlySet<EventType> = new Set<EventType>([
  "quillmere.session.message_posted",
  "quillmere.session.message_delivered",
  "quillmere.session.interrupted",
  ...RUN_EVENTS,
]);

/** A session's events as its conversation reads them. */
export function tailLists(events: Iterable<LoggedEvent>, knowledge: TailKnowledge = {}): TailLists {
  const lists: TailLists = { messages: [], deliveries: [], interrupts: [], runEvents: [] };
  for (const event of events) addToTail(lists, event, knowledge);
  return lists;
}

/** The tail of a session that travelled whole, such as a teammate's published copy. */
export function wholeTail(events: readonly LoggedEvent[]): TailAnswer {
  return {
    ...tailLists(events),
    ended: endingOf(events),
    cursor: String(events.length),
    reach: { live: false },
  };
}

/** Whether an event shows that the agent was at work: it takes back an earlier ending. */
export function isSignOfLife(event: LoggedEvent): boolean {
  switch (event.type) {
    case "quillmere.session.message_posted":
      return event.payload.origin !== "chat";
    case "quillmere.session.interrupted":
    case "quillmere.session.run_started":
    case "quillmere.session.permission_requested":
    case "quillmere.session.terminal_attached":
      return true;
    default:
      return false;
  }
}

function endingOf(events: readonly LoggedEvent[]): TailAnswer["ended"] {
  const isEnding = (event: LoggedEvent) => event.type === "quillmere.session.ended";
  const ending = events.filter(isEnding).reduce(laterOf, undefined);
  if (ending?.type !== "quillmere.session.ended") return null;
  const wokeUp = events.some(
    (event) => isSignOfLife(event) && event.occurredAt > ending.occurredAt,
  );
  return wokeUp ? null : { occurredAt: ending.occurredAt, reason: ending.payload.reason ?? null };
}

function laterOf(known: LoggedEvent | undefined, event: LoggedEvent): LoggedEvent {
  return known && known.occurredAt > event.occurredAt ? known : event;
}

function addToTail(lists: TailLists, event: LoggedEvent, knowledge: TailKnowledge): void {
  const { id: eventId, occurredAt } = event;
  const actorPrincipalId = event.actor.id;
  switch (event.type) {
    case "quillmere.session.message_posted":
      lists.messages.push(tailMessage(event, knowledge));
      break;
    case "quillmere.session.message_delivered": {
      const { messageId, via } = event.payload;
      lists.deliveries.push({ eventId, occurredAt, messageId, via });
      break;
    }
    case "quillmere.session.interrupted": {
      const { turnRequestEventId } = event.payload;
      lists.interrupts.push({ eventId, occurredAt, actorPrincipalId, turnRequestEventId });
      break;
    }
    default: {
      if (!RUN_EVENTS.has(event.type)) break;
      const { type } = event;
      const payload = runPayload(event, knowledge);
      lists.runEvents.push({ eventId, occurredAt, type, actorPrincipalId, payload });
    }
  }
}

function tailMessage(event: Posted, knowledge: TailKnowledge): TailMessage {
  const { messageId, text, role, origin, target, agent, mentions, sentBy } = event.payload;
  const blocks = event.payload.blocks
    ?.filter((block) => block.kind !== "thinking")
    .map((block) => restored(block, knowledge));
  return {
    eventId: event.id,
    occurredAt: event.occurredAt,
    role: role ?? "user",
    text,
    ...(blocks?.length && { blocks }),
    origin,
    target,
    agent,
    actorPrincipalId: event.actor.id,
    mentions,
    ...(sentBy && { sentBy: knowledge.senderOf?.(sentBy) ?? unseenSender(sentBy) }),
    messageId,
  };
}

function restored(block: SessionContentBlock, knowledge: TailKnowledge): SessionContentBlock {
  if (block.kind !== "tool_use" || !block.truncated) return block;
  const input = knowledge.restoredInput?.(block.toolUseId);
  return input === undefined ? block : { ...block, input, truncated: undefined };
}

function unseenSender(sentBy: MessageSentBy): AgentSentBy {
  return { kind: "agent", fromSession: sentBy.sessionId !== undefined, session: null };
}

function runPayload(event: LoggedEvent, knowledge: TailKnowledge): Record<string, unknown> {
  if (event.type !== "quillmere.session.run_requested") return { ...event.payload };
  const runtimeName = knowledge.machineName?.(event.payload.runtimeId);
  return runtimeName === undefined ? event.payload : { ...event.payload, runtimeName };
}
