import { hash } from "node:crypto";
import { constants, zstdCompressSync, zstdDecompressSync } from "node:zlib";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import type { EventType, LoggedEvent, PayloadOf } from "@quillmere/schema/events/types.ts";
import type { Sql } from "./sql.ts";

/**
 * The log is the store's truth: rows are added and never changed. `arrival` counts them in the
 * order in which they came; `id` orders them by when they happened.
 */
export const LOG_TABLES = `
  CREATE TABLE IF NOT EXISTS events (
    arrival INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    fact TEXT NOT NULL UNIQUE,
    source_id TEXT NOT NULL,
    type TEXT NOT NULL,
    session_id TEXT,
    occurred_at TEXT NOT NULL,
    ingested_at TEXT NOT NULL,
    size_bytes INTEGER NOT NULL,
    context INTEGER NOT NULL,
    payload ANY NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS events_by_session ON events (session_id, arrival);

  CREATE TABLE IF NOT EXISTS event_contexts (
    context INTEGER PRIMARY KEY,
    fields TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS event_contexts_by_fields ON event_contexts (fields);
`;

/**
 * Who handed the event in; absent for acts of people in the app. A "copy" is the same event in a log
 * that its session moved to. A "fork" tells the same again in another session, so nobody is notified
 * of it and no agent is handed it.
 */
export type EventOrigin = "capture" | "runtime" | "git" | "relay" | "copy" | "fork";

/** An event with its place in the log. */
export type StoredEvent = LoggedEvent & { arrival: number; from?: EventOrigin };

type StoredOf<Type extends EventType> = StoredEvent & { type: Type; payload: PayloadOf<Type> };

interface EventRow {
  arrival: number;
  id: string;
  source_id: string;
  type: string;
  session_id: string | null;
  occurred_at: string;
  ingested_at: string;
  /** Source, actor, tenant, readers: the same for most events of a session, so each is stored once. */
  fields: string;
  payload: string | Uint8Array;
}

/** Larger payloads are compressed. They lie on pages of their own, which no list query reads. */
const LARGE_PAYLOAD = 4096;
const FAST = { params: { [constants.ZSTD_c_compressionLevel]: 1 } };
/** The type of what cannot be read any more. It is passed over as what a newer version wrote. */
const DAMAGED = "quillmere.damaged";

/** Adds events, and answers those that the log did not have yet. */
export function insertEvents(
  sql: Sql,
  events: readonly LoggedEvent[],
  from?: EventOrigin,
): StoredEvent[] {
  const added: StoredEvent[] = [];
  let before: LoggedEvent | undefined;
  let context = 0;
  for (const event of events) {
    const { id, source, sourceId, type, sessionId, occurredAt, ingestedAt, payload } = event;
    if (!before || !haveOneContext(before, event)) context = contextOf(sql, event, from);
    before = event;
    const json = JSON.stringify(payload);
    const stored = json.length > LARGE_PAYLOAD ? zstdCompressSync(json, FAST) : json;
    const { changes, lastInsertRowid } = sql.run`
      INSERT INTO events (id, fact, source_id, type, session_id, occurred_at, ingested_at,
        size_bytes, context, payload)
      VALUES (${id}, ${factKey(source, sourceId)}, ${sourceId}, ${type}, ${sessionId ?? null},
        ${occurredAt}, ${ingestedAt}, ${json.length}, ${context}, ${stored})
      ON CONFLICT DO NOTHING`;
    if (changes > 0) added.push({ ...event, arrival: lastInsertRowid, from });
  }
  return added;
}

/** At most `limit` events of a session after a place, in the order of their arrival. */
export function eventsOfSession(
  sql: Sql,
  sessionId: string,
  { after = 0, limit }: { after?: number; limit: number },
): StoredEvent[] {
  return sql.all<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context)
    WHERE session_id = ${sessionId} AND arrival > ${after} ORDER BY arrival LIMIT ${limit}`.map(
    storedEvent,
  );
}

/** At most `limit` events of any kind after a place. */
export function eventsAfter(
  sql: Sql,
  { after, limit }: { after: number; limit: number },
): StoredEvent[] {
  return sql.all<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context)
    WHERE arrival > ${after} ORDER BY arrival LIMIT ${limit}`.map(storedEvent);
}

/** At most `limit` events that belong to no session, after a place. */
export function eventsOutsideSessions(
  sql: Sql,
  { after, limit }: { after: number; limit: number },
): StoredEvent[] {
  return sql.all<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context)
    WHERE session_id IS NULL AND arrival > ${after} ORDER BY arrival LIMIT ${limit}`.map(
    storedEvent,
  );
}

export function eventAt(sql: Sql, arrival: number): StoredEvent | undefined {
  const row = sql.get<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context) WHERE arrival = ${arrival}`;
  return row && storedEvent(row);
}

/** The newest arrival of a session; 0 while it has no events. */
export function lastArrivalIn(sql: Sql, sessionId: string): number {
  const row = sql.get<{ last: number | null }>`
    SELECT max(arrival) AS last FROM events WHERE session_id = ${sessionId}`;
  return row?.last ?? 0;
}

export function eventWithId(sql: Sql, id: string): StoredEvent | undefined {
  const row = sql.get<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context) WHERE id = ${id}`;
  return row && storedEvent(row);
}

/** For types of which a session has few. In the order in which they came. */
export function eventsOfType<Type extends EventType>(
  sql: Sql,
  sessionId: string,
  type: Type,
): StoredOf<Type>[] {
  const rows = sql.all<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context)
    WHERE session_id = ${sessionId} AND type = ${type} ORDER BY arrival`;
  // A damaged one has another type.
  return rows.map(storedEvent).filter((event): event is StoredOf<Type> => event.type === type);
}

/** Where the log holds a session's messages, in the order of the thread, up to one of them. */
export function messagePlaces(sql: Sql, sessionId: string, upTo = "~"): number[] {
  const rows = sql.all<{ arrival: number }>`
    SELECT arrival FROM events
    WHERE session_id = ${sessionId} AND type = 'quillmere.session.message_posted' AND id <= ${upTo}
    ORDER BY id`;
  return rows.map(({ arrival }) => arrival);
}

/** The act that was written under a key. */
export function factWithKey(sql: Sql, key: string): StoredEvent | undefined {
  const row = sql.get<EventRow>`
    SELECT * FROM events JOIN event_contexts USING (context)
    WHERE fact = ${factKey("quillmere", key)}`;
  return row && storedEvent(row);
}

export function lastArrival(sql: Sql): number {
  return sql.get<{ last: number | null }>`SELECT max(arrival) AS last FROM events`?.last ?? 0;
}

/** An event as it leaves the store. */
export function envelopeOf({
  arrival: _arrival,
  from: _from,
  ...event
}: StoredEvent): EventEnvelope {
  return event;
}

/** One person under an old and a new id. */
export interface Renamed {
  from: string;
  into: string;
}

/**
 * Gives what a person did under an old id to the new one; answers whether there was anything.
 * Events themselves stay as they are: only what they share is told anew.
 */
export function renameActor(sql: Sql, { from, into }: Renamed): boolean {
  const { changes } = sql.run`
    UPDATE event_contexts SET fields = json_replace(fields, '$.actor.id', ${into})
    WHERE fields ->> '$.actor.id' = ${from}`;
  return changes > 0;
}

/**
 * Stands for a source and its id of a fact in 16 characters: an index of the texts themselves would
 * be the slowest part of an import. The beginning of the id keeps a session's facts side by side.
 */
function factKey(source: string, sourceId: string): string {
  return sourceId.slice(0, 4) + hash("sha256", `${source}\n${sourceId}`, "base64url").slice(0, 12);
}

/** True of nearly all neighbours: they come from one session. */
function haveOneContext(one: LoggedEvent, other: LoggedEvent): boolean {
  return (
    one.source === other.source &&
    one.actor.id === other.actor.id &&
    one.actor.kind === other.actor.kind &&
    one.securable.id === other.securable.id &&
    one.securable.kind === other.securable.kind &&
    !(one.rawRef || other.rawRef || one.entityRefs || other.entityRefs)
  );
}

function contextOf(sql: Sql, event: LoggedEvent, from?: EventOrigin): number {
  const { source, tenantId, workspaceId, actor, securable, rawRef, entityRefs } = event;
  const shared = { source, tenantId, workspaceId, actor, securable, rawRef, entityRefs, from };
  const fields = JSON.stringify(shared);
  const known = sql.get<{ context: number }>`
    SELECT context FROM event_contexts WHERE fields = ${fields} LIMIT 1`;
  if (known) return known.context;
  return sql.run`INSERT INTO event_contexts (fields) VALUES (${fields})`.lastInsertRowid;
}

/** Nothing when the disk has damaged it: a large one lies on pages that SQLite does not check. */
function readPayload({ id, payload }: EventRow): unknown {
  try {
    const json = typeof payload === "string" ? payload : zstdDecompressSync(payload).toString();
    return JSON.parse(json);
  } catch (error) {
    process.emitWarning(`The disk has damaged entry ${id} of the history: ${error}`);
    return undefined;
  }
}

function storedEvent(row: EventRow): StoredEvent {
  const payload = readPayload(row);
  return Object.assign(JSON.parse(row.fields), {
    arrival: row.arrival,
    id: row.id,
    sourceId: row.source_id,
    type: payload === undefined ? DAMAGED : row.type,
    sessionId: row.session_id ?? undefined,
    occurredAt: row.occurred_at,
    ingestedAt: row.ingested_at,
    payload: payload ?? {},
  });
}
