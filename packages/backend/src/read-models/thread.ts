import type { AgentSentBy } from "@quillmere/schema/delivery.ts";
import type { MessageSentBy } from "@quillmere/schema/events/messages.ts";
import { isEventType } from "@quillmere/schema/events/types.ts";
import type { TailAnswer, TailPageAnswer } from "@quillmere/schema/procedures/terminal.ts";
import { TAIL_EVENTS, tailLists } from "@quillmere/schema/tail.ts";
import type { ReadContext } from "../read-context.ts";
import { eventAt, eventWithId, lastArrivalIn } from "../store/event-log.ts";
import { openAsks } from "./asks.ts";
import { emptySession, type FoldedSession, titleOf } from "./folded-session.ts";
import { heardAt, sessionIsLive } from "./liveness.ts";
import { machineName } from "./machines.ts";
import { reachOf } from "./reach.ts";
import { restoredInput } from "./restored-inputs.ts";
import { openRun } from "./run-facts.ts";
import { canOpenSession } from "./session-access.ts";
import { sessionEnding } from "./session-endings.ts";
import { foldedSession } from "./session-rows.ts";

/** What one answer holds at most. More would hold up the other polls; the next one goes on. */
const TAIL = { events: 2000, bytes: 2_000_000 };
const PAGE = { messages: 200, bytes: 1_000_000 };
/** What a page around an event holds from there on. */
const ONWARD = { events: 200, bytes: 500_000 };

const POSTED = "quillmere.session.message_posted";

/** Where the log holds events, before their payloads are read. */
interface Place {
  arrival: number;
  type: string;
  size_bytes: number;
}

/**
 * What came after a cursor, oldest first. Cursors count arrivals, so an event that comes late with
 * an older id is still delivered. What does not fit comes with the next poll.
 */
export function tailAfter(
  context: ReadContext,
  sessionId: string,
  since: string | null,
): TailAnswer {
  const { due, last } = placesAfter(context, sessionId, knownPlace(context, sessionId, since) ?? 0);
  return answer(context, sessionId, due, String(last));
}

/** The newest page, or the one before a cursor. */
export function pageBefore(
  context: ReadContext,
  sessionId: string,
  before: string | null,
): TailPageAnswer {
  const { due, newest, olderCursor } = placesBefore(context, sessionId, readCursor(before));
  const state = foldedSession(context.sql, sessionId) ?? emptySession();
  const shown = before === null ? [...standingPlaces(context, sessionId, state), ...due] : due;
  const arrivals = [...new Set(shown)].sort((a, b) => a - b);
  const cursor = before === null ? String(newest) : null;
  return { ...answer(context, sessionId, arrivals, cursor), olderCursor, reset: false };
}

/** The page that leads to an event, and what came next: `cursor` goes on from there. */
export function pageAround(
  context: ReadContext,
  sessionId: string,
  eventId: string,
): TailPageAnswer {
  const event = eventWithId(context.sql, eventId);
  if (event?.sessionId !== sessionId) return pageBefore(context, sessionId, null);
  const { arrival } = event;
  const before = placesBefore(context, sessionId, arrival);
  const { due, last } = placesAfter(context, sessionId, arrival - 1, ONWARD);
  const arrivals = [...before.due.toReversed(), ...due];
  const { olderCursor } = before;
  return { ...answer(context, sessionId, arrivals, String(last)), olderCursor, reset: false };
}

/** Everything after a cursor when that is little enough, else the newest page in its place. */
export function pageSince(context: ReadContext, sessionId: string, since: string): TailPageAnswer {
  const after = knownPlace(context, sessionId, since);
  const { due, last, isWhole } = placesAfter(context, sessionId, after ?? 0);
  if (after === undefined || !isWhole) {
    return { ...pageBefore(context, sessionId, null), reset: true };
  }
  return { ...answer(context, sessionId, due, String(last)), olderCursor: null, reset: false };
}

/** Where a session stands now, without any of its events. */
export function standing(context: ReadContext, sessionId: string): TailAnswer {
  return answer(context, sessionId, [], null);
}

function answer(
  context: ReadContext,
  sessionId: string,
  arrivals: readonly number[],
  cursor: string | null,
): TailAnswer {
  const { sql, now } = context;
  const state = foldedSession(sql, sessionId) ?? emptySession();
  const ending = sessionEnding(state, heardAt(sql, sessionId));
  const live = sessionIsLive(sql, sessionId, now);
  const { deliversAt } = reachOf(state, live);
  const events = arrivals.map((arrival) => eventAt(sql, arrival)).filter((event) => !!event);
  const lists = tailLists(events, {
    restoredInput: (toolUseId) => restoredInput(sql, sessionId, toolUseId),
    senderOf: (sentBy) => senderFor(context, sentBy),
    machineName: (runtimeId) => machineName(sql, runtimeId),
  });
  return {
    ...lists,
    ended: ending ? { occurredAt: ending.at, reason: ending.reason } : null,
    cursor,
    reach: { live, ...(deliversAt && { deliversAt }) },
  };
}

function placesAfter({ sql }: ReadContext, sessionId: string, after: number, most = TAIL) {
  const due: number[] = [];
  let bytes = 0;
  let last = after;
  const places = sql.each<Place>`
    SELECT arrival, type, size_bytes FROM events
    WHERE session_id = ${sessionId} AND arrival > ${after} ORDER BY arrival`;
  for (const { arrival, type, size_bytes } of places) {
    if (due.length >= most.events || bytes >= most.bytes) return { due, last, isWhole: false };
    last = arrival;
    if (!isEventType(type) || !TAIL_EVENTS.has(type)) continue;
    due.push(arrival);
    bytes += size_bytes;
  }
  return { due, last, isWhole: true };
}

function placesBefore({ sql }: ReadContext, sessionId: string, before = Number.MAX_SAFE_INTEGER) {
  const due: number[] = [];
  let messages = 0;
  let bytes = 0;
  let newest = 0;
  const places = sql.each<Place>`
    SELECT arrival, type, size_bytes FROM events
    WHERE session_id = ${sessionId} AND arrival < ${before} ORDER BY arrival DESC`;
  for (const { arrival, type, size_bytes } of places) {
    newest ||= arrival;
    if (!isEventType(type) || !TAIL_EVENTS.has(type)) continue;
    if (messages >= PAGE.messages || bytes >= PAGE.bytes) {
      return { due, newest, olderCursor: String(due.at(-1)) };
    }
    due.push(arrival);
    bytes += size_bytes;
    if (type === POSTED) messages += 1;
  }
  return { due, newest, olderCursor: null };
}

/** However old: the events that tell how the latest run stands, and every open ask. */
function standingPlaces(
  { sql }: ReadContext,
  sessionId: string,
  state: FoldedSession,
): Iterable<number> {
  const startedAt = openRun(state)?.started?.at;
  const ofOpenRun = ["quillmere.session.run_mode_changed", "quillmere.session.run_background"];
  const told = Object.entries(state.standing)
    .filter(([type, { at }]) => !ofOpenRun.includes(type) || (startedAt && at >= startedAt))
    .map(([, { value }]) => value);
  return [...told, ...openAsks(sql, sessionId).map(({ arrival }) => arrival)];
}

function senderFor(context: ReadContext, { sessionId, agent }: MessageSentBy): AgentSentBy {
  const isSeen = sessionId !== undefined && canOpenSession(context, sessionId);
  const state = isSeen ? foldedSession(context.sql, sessionId) : undefined;
  return {
    kind: "agent",
    fromSession: sessionId !== undefined,
    session:
      state && sessionId
        ? {
            sessionId,
            entityId: sessionId,
            title: titleOf(state),
            agent: state.created?.agent ?? agent ?? null,
          }
        : null,
  };
}

/** The place that a cursor names; nothing when it came from another log, perhaps one of before. */
function knownPlace(
  { sql }: ReadContext,
  sessionId: string,
  cursor: string | null,
): number | undefined {
  const place = readCursor(cursor);
  return place !== undefined && place <= lastArrivalIn(sql, sessionId) ? place : undefined;
}

function readCursor(cursor: string | null): number | undefined {
  return cursor !== null && /^\d{1,15}$/.test(cursor) ? Number(cursor) : undefined;
}
