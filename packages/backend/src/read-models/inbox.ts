import { eventSubject } from "@quillmere/schema/events/subject.ts";
import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { type InboxFact, inboxFactIn } from "./inbox-facts.ts";
import { newsOf } from "./inbox-news.ts";
import { idOfTicket, items } from "./items.ts";
import type { ReadModel } from "./read-model.ts";
import { sessionRows } from "./session-rows.ts";

/**
 * Every person's inbox, by the ids with which events name people: trackers and computers before a
 * sign-in have others. What an object's events say of it is kept, and its rows are made anew with each.
 */
export const inbox: ReadModel = {
  version: 1,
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
      PRIMARY KEY (person_id, event_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX inbox_news_by_object ON inbox_news (about_id);
  `,
  reads: [items, sessionRows],
  fold(sql, events) {
    const changed = new Set<string>();
    for (const event of events) {
      const aboutId = objectOf(sql, event);
      const fact = inboxFactIn(event);
      if (aboutId && fact) {
        sql.run`INSERT INTO inbox_facts VALUES (${event.id}, ${aboutId}, ${JSON.stringify(fact)})`;
      }
      // What was said in a session concerns its starter, who may be known later.
      const tellsStarter = event.type === "quillmere.session.created";
      if (aboutId && (fact || tellsStarter)) changed.add(aboutId);
    }
    for (const aboutId of changed) tellAnew(sql, aboutId);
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

function tellAnew(sql: Sql, aboutId: string): void {
  const facts = sql.all<{ fact: string }>`SELECT fact FROM inbox_facts WHERE about_id = ${aboutId}`;
  if (facts.length === 0) return;
  const session = sql.get<{ starter_id: string | null }>`
    SELECT starter_id FROM session_rows WHERE session_id = ${aboutId}`;
  const history = facts.map(({ fact }): InboxFact => JSON.parse(fact));
  sql.run`DELETE FROM inbox_news WHERE about_id = ${aboutId}`;
  for (const news of newsOf(history, session?.starter_id ?? undefined)) {
    const { personId, eventId, kind, attention, at, actorId, textId } = news;
    sql.run`
      INSERT INTO inbox_news VALUES (${personId}, ${eventId}, ${aboutId}, ${kind}, ${attention}, ${at},
        ${actorId}, ${textId})`;
  }
}
