import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import { foldEvents } from "../read-models/models.ts";
import { type EventOrigin, insertEvents, type StoredEvent } from "./event-log.ts";
import type { Sql } from "./sql.ts";

/**
 * Adds events to the log and brings the read models up to date, inside the caller's transaction.
 * Answers those that the log did not have yet.
 */
export function appendEvents(
  sql: Sql,
  events: readonly LoggedEvent[],
  from?: EventOrigin,
): StoredEvent[] {
  const added = insertEvents(sql, events, from);
  foldEvents(sql, added);
  return added;
}
