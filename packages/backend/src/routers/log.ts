import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import type { AppendAnswer } from "@quillmere/schema/procedures/machine/log.ts";
import type { WriteContext } from "../context.ts";
import { madeByCaller } from "../read-models/items.ts";
import { isOwnSession, needOpenSession, startedByCaller } from "../read-models/session-access.ts";
import { Refusal } from "../refusal.ts";
import { checkedEvent } from "../store/checked-event.ts";
import { type EventOrigin, envelopeOf, eventsOfSession, insertEvents } from "../store/event-log.ts";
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
  if (context.workspace.side === "hosted" && TELLS_OF_OTHERS.has(from)) {
    throw new Refusal("FORBIDDEN", "A hosted workspace reads what teammates share by itself.");
  }
  const refused: AppendAnswer["refused"] = [];
  const accepted: LoggedEvent[] = [];
  const isOwn = ownershipCheck(context, from);
  for (const one of given) {
    const checked = checkedEvent(one, context.workspace, context.now);
    if (!("event" in checked)) refused.push(checked);
    else if (!isOwn(checked.event)) {
      refused.push({ id: checked.event.id, reason: "This event is not yours to write." });
    } else accepted.push(withoutGrants(checked.event, from));
  }
  const added = insertEvents(context.sql, accepted, from);
  context.foldLater(added);
  return { inserted: added.length, duplicate: accepted.length - added.length, refused };
}

const TELLS_OF_OTHERS = new Set<EventOrigin>(["git", "relay", "copy"]);

/** What machines and teammates tell of. The rest is written by procedures that check the right to it. */
const TOLD_BY_OTHERS =
  /^(?:git\.commit|quillmere\.(?:session|memory|context|person|item|project|entity))\./;
const TOLD_BY_MACHINES = /^(?:git\.commit|quillmere\.(?:session|memory|context|person))\./;
/** A hosted workspace asks its trackers itself; on Local the person's computer does. */
const TOLD_BY_TRACKERS = /^quillmere\.tracker\.(?:\w+_synced|connection_created)$/;

/**
 * Capture and runtimes write for their own person and that person's agents, into that person's
 * sessions. What comes through git or a relay is a teammate's, and goes into theirs; nor does it decide
 * who reads the caller's issues. A copy of a session that the person began holds what others said in it.
 */
function ownershipCheck(context: WriteContext, from: EventOrigin): (event: LoggedEvent) => boolean {
  if (from === "git" || from === "relay") {
    return (event) => {
      if (!TOLD_BY_OTHERS.test(event.type)) return false;
      const isOwnAct = event.actor.id === context.caller.principalId;
      if (opensIssue(event) && !isOwnAct && madeByCaller(context, event.payload.itemId)) {
        return false;
      }
      return !(event.sessionId && startedByCaller(context, event.sessionId));
    };
  }
  const ownSessions = new Map<string, boolean>();
  const readsTrackers = context.workspace.side === "local";
  return ({ type, actor, sessionId }) => {
    const isTold = TOLD_BY_MACHINES.test(type) || (readsTrackers && TOLD_BY_TRACKERS.test(type));
    if (!isTold) return false;
    const isOthers = actor.kind === "human" && actor.id !== context.caller.principalId;
    const isInCopy = from === "copy" && sessionId && type !== "quillmere.session.created";
    if (isOthers && !isInCopy) return false;
    if (!sessionId) return actor.kind === "human";
    const isOwn = ownSessions.get(sessionId) ?? isOwnSession(context, sessionId);
    ownSessions.set(sessionId, isOwn);
    return isOwn;
  };
}

type OpensIssue = "quillmere.item.visibility_set" | "quillmere.item.access_granted";

function opensIssue(event: LoggedEvent): event is Extract<LoggedEvent, { type: OpensIssue }> {
  return (
    event.type === "quillmere.item.visibility_set" || event.type === "quillmere.item.access_granted"
  );
}

/**
 * A message grants its readers the files that it cites by hash, and may speak for somebody. Only the
 * store's own procedures write either, after a check.
 */
function withoutGrants(event: LoggedEvent, from: EventOrigin): LoggedEvent {
  if (event.type !== "quillmere.session.message_posted") return event;
  if (!event.payload.attachments && !event.payload.sentBy) return event;
  const { attachments, sentBy, ...payload } = event.payload;
  return {
    ...event,
    payload: {
      ...payload,
      attachments: attachments?.map(({ kind, name }) => ({ kind, name })),
      sentBy: TELLS_OF_OTHERS.has(from) ? sentBy : undefined,
    },
  };
}
