import type { SecurableRef } from "@quillmere/schema/events/envelope.ts";
import { eventSubject } from "@quillmere/schema/events/subject.ts";
import type { EventType, LoggedEvent } from "@quillmere/schema/events/types.ts";
import type { ReadContext } from "../read-context.ts";
import { needRight } from "../rights/event-rights.ts";
import type { ActOptions, ActPayload } from "./act.ts";
import { appendEvents } from "./append.ts";
import { checkedEvent } from "./checked-event.ts";
import { eventIdMaker } from "./event-ids.ts";
import type { Sql } from "./sql.ts";

/** By store, since its ids rise from the latest that it has given. */
const idMakers = new WeakMap<Sql, ReturnType<typeof eventIdMaker>>();

/** Writes something that the caller did, and may do, into the log; answers the event's id. */
export function appendAct<Type extends EventType>(
  context: ReadContext,
  type: Type,
  payload: ActPayload<Type>,
  { at, key, sessionId, readerId }: ActOptions = {},
): string {
  const { sql, workspace, caller, now } = context;
  const occurredAt = at ?? new Date(now).toISOString();
  // Something of an earlier moment sorts there; what happens now always comes last.
  const id = at ? eventIdMaker()(Date.parse(at)) : newEventId(sql, now);
  const { workspaceId } = workspace;
  const act = {
    id,
    source: "quillmere",
    sourceId: key ?? id,
    type,
    actor: { id: caller.principalId, kind: "human" },
    occurredAt,
    sessionId,
    payload: { ...payload, workspaceId },
    securable: readerId
      ? { kind: "principal", id: readerId }
      : { kind: "workspace", id: workspaceId },
  };
  const checked = checkedEvent(act, workspace, now);
  if (!("event" in checked)) throw new Error(`${type} breaks its own record: ${checked.reason}`);
  const { event } = checked;
  needRight(context, event);
  appendEvents(sql, [readerId ? event : { ...event, securable: securableOf(sql, event) }]);
  return id;
}

function newEventId(sql: Sql, now: number): string {
  const newId = idMakers.get(sql) ?? eventIdMaker();
  idMakers.set(sql, newId);
  return newId(now);
}

/** The object whose readers may read the act; of a subagent's session, the session on top. */
function securableOf(sql: Sql, event: LoggedEvent): SecurableRef {
  const { sessionId, itemId, docId } = eventSubject(event);
  if (itemId) return { kind: "item", id: itemId };
  if (docId) return { kind: "doc", id: docId };
  if (!sessionId) return event.securable;
  const row = sql.get<{ root_id: string | null }>`
    SELECT root_id FROM session_rows WHERE session_id = ${sessionId}`;
  return { kind: "session", id: row?.root_id ?? sessionId };
}
