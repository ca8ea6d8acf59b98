import type { InboxAttention, InboxRowKind, InboxRowState } from "@quillmere/schema/inbox.ts";
import type { ReadContext } from "../read-context.ts";
import { openItem } from "../read-models/items.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { part } from "../store/sql.ts";

/** Deleted rows are gone for good after this time. */
const DELETED_MS = 30 * 24 * 60 * 60 * 1000;

const UNTOUCHED: InboxRowState = { read: false, flagged: false, archived: false, deletedAt: null };

/** Something that concerns the caller, still without the titles and texts that its row shows. */
export interface OwnNews {
  key: string;
  kind: InboxRowKind;
  at: string;
  attention: InboxAttention;
  state: InboxRowState;
  /** The issue, session, team or project. */
  aboutId: string;
  actorId: string | null;
  eventId?: string;
  textId?: string;
}

interface NewsRow {
  kind: InboxRowKind;
  news_id: string;
  about_id: string;
  attention: InboxAttention;
  at: string;
  actor_id: string | null;
  text_id: string | null;
  state: string | null;
}

/** Every id that stands for the caller: as trackers know them, and from before they signed in. */
export function ownIds({ sql, caller }: Pick<ReadContext, "sql" | "caller">): string {
  const ids = JSON.stringify([caller.principalId, ...(caller.formerIds ?? [])]);
  const merged = sql.all<{ person_id: string }>`
    SELECT person_id FROM merged_people
    WHERE principal_id IN (SELECT value FROM json_each(${ids}))`;
  return JSON.stringify([...JSON.parse(ids), ...merged.map(({ person_id }) => person_id)]);
}

/**
 * What others did that concerns the caller, newest first. A session that nobody asked for is only
 * activity. Whether the caller may open what a row is about is for `openObjects` to say: most readers
 * stop early.
 */
export function* ownNews(context: ReadContext, { unreadOnly = false } = {}): Generator<OwnNews> {
  const { sql, now } = context;
  const ids = ownIds(context);
  // Put in order first: only rows that are read on are looked up whole.
  const rows = sql.each<NewsRow>`
    WITH ids AS MATERIALIZED (SELECT value FROM json_each(${ids})), places AS MATERIALIZED (
      SELECT person_id, event_id, at, attention, NULL AS wanted_id, NULL AS asker_id
      FROM inbox_news WHERE person_id IN ids AND ${unreadOnly ? part`is_read = 0` : part`TRUE`}
      UNION ALL
      SELECT starter_id, session_id || '.' || principal_id, asked_at, 'direct', session_id, principal_id
      FROM access_requests CROSS JOIN session_rows USING (session_id) WHERE starter_id IN ids
      ORDER BY at DESC, event_id DESC, attention
    ), news AS (
      SELECT event_id AS news_id, places.at, places.attention, text_id,
        coalesce(kind, 'access_request') AS kind, coalesce(about_id, wanted_id) AS about_id,
        coalesce(actor_id, asker_id) AS actor_id
      FROM places LEFT JOIN inbox_news USING (person_id, event_id))
    SELECT news_id, about_id, kind, at, actor_id, text_id, CASE
        WHEN kind = 'session_concluded' AND EXISTS (SELECT 1 FROM session_rows
          WHERE session_id = about_id AND native = 0 AND item_id IS NULL) THEN 'activity'
        ELSE attention
      END AS attention, (
        SELECT state FROM inbox_marks
        WHERE row_key = kind || ':' || news_id AND principal_id IN ids
        ORDER BY marked_at DESC LIMIT 1) AS state
    FROM news
    WHERE (actor_id IS NULL OR actor_id NOT IN ids)
      AND (${unreadOnly ? 0 : 1} OR state IS NULL OR NOT state ->> '$.read')`;
  let before: string | undefined;
  for (const row of rows) {
    const news = newsIn(row);
    const { deletedAt } = news.state;
    const isGone = deletedAt !== null && now - Date.parse(deletedAt) > DELETED_MS;
    // One event may name a person by two of their ids.
    if (news.key !== before && !isGone) yield news;
    before = news.key;
  }
}

/** Whether an issue, session, team or project is there, and open to the caller. Each is looked up once. */
export function openObjects({ sql, caller }: ReadContext): (id: string) => boolean {
  const known = new Map<string, boolean>();
  const isPlace = (id: string) =>
    sql.get`
      SELECT 1 FROM teams WHERE team_id = ${id} AND deleted = 0
      UNION ALL SELECT 1 FROM projects WHERE project_id = ${id} AND deleted = 0` !== undefined;
  const isOpen = (id: string) =>
    canOpenSession({ sql, caller }, id) ||
    openItem({ sql, caller }, id) !== undefined ||
    isPlace(id);
  return (id) => {
    const open = known.get(id) ?? isOpen(id);
    known.set(id, open);
    return open;
  };
}

function newsIn({ kind, news_id, about_id, actor_id, text_id, state, ...row }: NewsRow): OwnNews {
  return {
    key: `${kind}:${news_id}`,
    kind,
    at: row.at,
    attention: row.attention,
    state: state ? JSON.parse(state) : UNTOUCHED,
    aboutId: about_id,
    actorId: actor_id,
    ...(text_id && { eventId: news_id, textId: text_id }),
  };
}
