import type { ReadContext } from "../read-context.ts";
import { notFound, Refusal } from "../refusal.ts";
import type { FoldedSession } from "./folded-session.ts";
import { canOpenSession } from "./session-access.ts";
import { foldedSession } from "./session-rows.ts";

/** Shorter beginnings of an id would name too many sessions. */
const SHORTEST_PREFIX = 6;

/** The one session that an id, or the beginning of one, names for this caller. */
export function resolveSession(context: ReadContext, idOrPrefix: string): string {
  const prefix = idOrPrefix.toLowerCase();
  const matches = context.sql.all<{ session_id: string }>`
    SELECT session_id FROM session_rows
    WHERE session_id >= ${prefix} AND session_id < ${`${prefix}~`} LIMIT 100`;
  const ids = matches.map(({ session_id }) => session_id);
  if (ids.includes(prefix) && canOpenSession(context, prefix)) return prefix;
  const visible =
    prefix.length < SHORTEST_PREFIX ? [] : ids.filter((id) => canOpenSession(context, id));
  const [first, second] = visible;
  if (!first) throw notFound();
  if (second) throw new Refusal("BAD_REQUEST", "More than one session begins like that.");
  return first;
}

/** What is known of a session that the caller may open. */
export function openSession(
  context: Pick<ReadContext, "sql" | "caller">,
  sessionId: string,
): FoldedSession {
  const state = canOpenSession(context, sessionId)
    ? foldedSession(context.sql, sessionId)
    : undefined;
  if (!state) throw notFound();
  return state;
}
