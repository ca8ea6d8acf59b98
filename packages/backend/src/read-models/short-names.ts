import { cleanSessionTitle } from "@quillmere/schema/session-title.ts";
import type { StoredEvent } from "../store/event-log.ts";

/** Fields that name something, or say one thing of it. */
const NAMES = new Set([
  ...["title", "name", "displayName", "goal", "agent", "harness", "host", "repository"],
  ...["ref", "key", "statusName", "priorityLabel", "label", "reason"],
]);
/** Our own issues have titles as long as this. */
const LONGEST = 500;
/** A session's title is often a whole prompt, and its list is read all the time. */
const LONGEST_OF_SESSION = 300;
const LONGEST_STATEMENT = 4000;
const MOST_LABELS = 50;
const LONGEST_LABEL = 100;

/**
 * An event as lists are made of it. Whoever writes one may make a name as long as they like, and one
 * row of many megabytes would stop a list for everybody. The log keeps the whole.
 */
export function withShortNames(event: StoredEvent): StoredEvent {
  // Most events are messages, which name nothing.
  if (event.type === "quillmere.session.message_posted") return event;
  const most = event.sessionId ? LONGEST_OF_SESSION : LONGEST;
  if (!hasLongName(event.payload, most)) return event;
  return JSON.parse(JSON.stringify(event), (field, value) => shortName(field, value, most));
}

function hasLongName(value: unknown, most: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  return Object.entries(value).some(
    ([field, inner]) => shortName(field, inner, most) !== inner || hasLongName(inner, most),
  );
}

/** The value itself where it is short enough, or no name. */
function shortName(field: string, value: unknown, most: number): unknown {
  if (field === "labels" && Array.isArray(value)) {
    const isShort = value.length <= MOST_LABELS && !value.some((one) => one.length > LONGEST_LABEL);
    return isShort ? value : value.slice(0, MOST_LABELS).map((one) => one.slice(0, LONGEST_LABEL));
  }
  if (typeof value !== "string") return value;
  if (field === "statement") return value.slice(0, LONGEST_STATEMENT);
  const isLong = value.length > most && NAMES.has(field);
  return isLong ? cleanSessionTitle(value).slice(0, most) : value;
}
