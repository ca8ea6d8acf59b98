import type { WriteContext } from "../context.ts";

/** The outcome of older work is no news: a first import finds months of it. */
const NEWS_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Tells a session's starter and its issue's assignee that it came to an outcome. Subagents' work is
 * told with the session on top.
 */
export function tellConclusion(
  context: WriteContext,
  { sessionId, basisEventId, until }: { sessionId: string; basisEventId: string; until: string },
): void {
  const { sql, now } = context;
  if (now - Date.parse(until) > NEWS_MS) return;
  const people = sql.all<{ id: string }>`
    SELECT starter_id AS id FROM session_rows
    WHERE session_id = ${sessionId} AND root_id IS NULL AND starter_id IS NOT NULL
    UNION SELECT coalesce(principal_id, assignee_id)
    FROM session_rows JOIN items USING (item_id) LEFT JOIN merged_people ON person_id = assignee_id
    WHERE session_id = ${sessionId} AND root_id IS NULL AND assignee_id IS NOT NULL`;
  for (const { id } of people) {
    const told = { sessionId, to: { id, kind: "human" as const } };
    const key = `${basisEventId}:${id}:noticed`;
    context.append("quillmere.inbox.session_noticed", told, { key, readerId: id });
  }
}
