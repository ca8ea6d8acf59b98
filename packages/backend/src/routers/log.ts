import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import type { AppendAnswer } from "@quillmere/schema/procedures/machine/log.ts";
import type { WriteContext } from "../context.ts";
import { isOwnSession, needOpenSession } from "../read-models/session-access.ts";
import { appendEvents } from "../store/append.ts";
import { checkedEvent } from "../store/checked-event.ts";
import { type EventOrigin, envelopeOf, eventsOfSession } from "../store/event-log.ts";
import type { Router } from "./router.ts";

export const logRouter: Router = {
  writer: {
    "log.append": (context, { events, from }) => append(context, events, from),
  },
  reader: {
    "log.read": (context, { sessionId, after, limit }) => {
      needOpenSession(context, sessionId);
      const events = eventsOfSession(context.sql, sessionId, { after: Number(after) || 0, limit });
      const last = events.length === limit ? events.at(-1) : undefined;
      return { events: events.map(envelopeOf), cursor: last ? String(last.arrival) : null };
    },
  },
};

/** Takes every event that is sound and the caller's own; one bad event never stops the others. */
function append(context: WriteContext, given: readonly unknown[], from: EventOrigin): AppendAnswer {
  const refused: AppendAnswer["refused"] = [];
  const accepted: LoggedEvent[] = [];
  const isOwn = ownershipCheck(context, from);
  for (const one of given) {
    const checked = checkedEvent(one, context.workspace, context.now);
    if (!("event" in checked)) refused.push(checked);
    else if (!isOwn(checked.event)) {
      refused.push({ id: checked.event.id, reason: "This event belongs to somebody else." });
    } else accepted.push(checked.event);
  }
  const added = appendEvents(context.sql, accepted, from);
  return { inserted: added.length, duplicate: accepted.length - added.length, refused };
}

/**
 * Capture and runtimes write for their own person and that person's agents, into that person's
 * sessions. What comes through git or a relay is a teammate's.
 */
function ownershipCheck(context: WriteContext, from: EventOrigin): (event: LoggedEvent) => boolean {
  if (from === "git" || from === "relay") return () => true;
  const ownSessions = new Map<string, boolean>();
  return ({ actor, sessionId }) => {
    if (actor.kind === "human" && actor.id !== context.caller.principalId) return false;
    if (!sessionId) return actor.kind === "human";
    const isOwn = ownSessions.get(sessionId) ?? isOwnSession(context, sessionId);
    ownSessions.set(sessionId, isOwn);
    return isOwn;
  };
}
