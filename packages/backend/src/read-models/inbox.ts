import { eventSubject } from "@quillmere/schema/events/subject.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { type InboxFact, inboxFactIn } from "./inbox-facts.ts";
import { changesNone, inOrder, newsOf } from "./inbox-news.ts";
import { idOfTicket, items } from "./items.ts";
import type { ReadModel } from "./read-model.ts";
import { sessionRows } from "./session-rows.ts";

/**
 * Every person's inbox, by the ids with which events name people: trackers and computers before a
 * sign-in have others. What an object's events say of it is kept: who is told of the next one depends
 * on those before. `is_read` may come late for people with several ids, so the marks have the last word.
 */
export const inbox: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE inbox_facts (
      event_id TEXT PRIMARY KEY,
      about_id TEXT NOT NULL,
      fact TEXT NOT NULL
    ) STRICT;
    CREATE INDEX inbox_facts_by_object ON inbox_facts (about_id);
    CREATE TABLE inbox_news (
      person_id TEXT NOT NULL,
      event_id TEXT NOT NULL,
      about_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      attention TEXT NOT NULL,
      at TEXT NOT NULL,
      actor_id TEXT,
      text_id TEXT,
      is_read INTEGER NOT NULL,
      PRIMARY KEY (person_id, event_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX inbox_news_by_object ON inbox_news (about_id);
    CREATE INDEX inbox_news_by_reading ON inbox_news (is_read, person_id);
  `,
  reads: [items, sessionRows],
  fold(sql, events) {
    const changed = new Map<string, Set<string>>();
    for (const event of events) {
      const aboutId = objectOf(sql, event);
      const fact = inboxFactIn(event);
      // What was said in a session concerns its starter, who may be known later.
      const tellsStarter = event.type === "quillmere.session.created";
      if (!aboutId || !(fact || tellsStarter)) continue;
      if (fact) {
        sql.run`INSERT INTO inbox_facts VALUES (${event.id}, ${aboutId}, ${JSON.stringify(fact)})`;
      }
      changed.set(aboutId, (changed.get(aboutId) ?? new Set()).add(event.id));
    }
    for (const [aboutId, eventIds] of changed) tell(sql, aboutId, eventIds);
  },
};

function objectOf(sql: Sql, event: StoredEvent): string | undefined {
  switch (event.type) {
    case "quillmere.tracker.issue_synced":
      return idOfTicket(sql, event.payload);
    case "quillmere.tracker.comment_synced": {
      const { provider, issueExternalId: externalId, issueKey: key } = event.payload;
      return idOfTicket(sql, { provider, externalId, key });
    }
    default: {
      const { itemId, sessionId, teamId, projectId } = eventSubject(event);
      return itemId ?? sessionId ?? teamId ?? projectId;
    }
  }
}

/** Mostly something was added at the end of what happened to an object, and older rows stay. */
function tell(sql: Sql, aboutId: string, added: ReadonlySet<string>): void {
  const facts = sql.all<{ fact: string }>`SELECT fact FROM inbox_facts WHERE about_id = ${aboutId}`;
  if (facts.length === 0) return;
  const session = sql.get<{ starter_id: string | null }>`
    SELECT starter_id FROM session_rows WHERE session_id = ${aboutId}`;
  const history = inOrder(facts.map(({ fact }): InboxFact => JSON.parse(fact)));
  const since = Math.max(0, history.length - added.size);
  const isMore =
    history.slice(since).every(({ eventId }) => added.has(eventId)) && changesNone(history, since);
  if (!isMore) sql.run`DELETE FROM inbox_news WHERE about_id = ${aboutId}`;
  const news = newsOf(history, session?.starter_id ?? undefined, isMore ? since : 0);
  for (const { personId, eventId, kind, attention, at, actorId, textId } of news) {
    sql.run`
      INSERT INTO inbox_news VALUES (${personId}, ${eventId}, ${aboutId}, ${kind}, ${attention}, ${at},
        ${actorId}, ${textId}, EXISTS (
          SELECT 1 FROM inbox_marks WHERE row_key = ${`${kind}:${eventId}`}
            AND principal_id = ${personId} AND state ->> '$.read'))`;
  }
}
