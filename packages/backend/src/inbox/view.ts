import { type InboxBox, type InboxDetail, type InboxRow, inBox } from "@quillmere/schema/inbox.ts";
import type { ReadContext } from "../read-context.ts";
import { eventWithId, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { openObjects, ownNews } from "./own-news.ts";
import { subjectOf } from "./subjects.ts";

/** The share of an answer that what agents did around the workspace may take: the rest is the person's. */
const MOST_ACTIVITY = 0.5;

/** In characters. Nobody is shown more than 1,200 of them here, without their marks. */
const MOST_TEXT = 5000;

export function viewInbox(
  context: ReadContext,
  { box, limit }: { box: InboxBox; limit: number },
): InboxRow[] {
  const isOpen = openObjects(context);
  const principalOf = mergedPeople(context.sql);
  const shown: InboxRow[] = [];
  let activity = 0;
  for (const news of ownNews(context, { unreadOnly: box === "unread" })) {
    if (shown.length === limit) break;
    const isActivity = news.attention === "activity";
    if (isActivity && activity >= limit * MOST_ACTIVITY) continue;
    if (!inBox(box, news) || !isOpen(news.aboutId)) continue;
    const subject = subjectOf(context, news);
    if (!subject) continue;
    if (isActivity) activity += 1;
    const { key, kind, at, attention, state, eventId } = news;
    const actorPrincipalId = news.actorId && principalOf(news.actorId);
    const event = news.textId ? eventWithId(context.sql, news.textId) : undefined;
    const detail = { ...subject.detail, ...factsOf(event) };
    shown.push({
      key,
      kind,
      at,
      actorPrincipalId,
      attention,
      state,
      eventId,
      ...subject,
      text: (subject.text ?? textOf(event))?.slice(0, MOST_TEXT),
      detail,
    });
  }
  return shown;
}

export function unreadCount(context: ReadContext): { unread: number } {
  const isOpen = openObjects(context);
  let unread = 0;
  for (const news of ownNews(context, { unreadOnly: true })) {
    if (inBox("unread", news) && isOpen(news.aboutId)) unread += 1;
  }
  return { unread };
}

/** What an event says besides its text. */
function factsOf(event: StoredEvent | undefined): InboxDetail {
  switch (event?.type) {
    case "quillmere.item.status_changed":
      return { status: event.payload.status };
    case "quillmere.session.run_ended":
      return { reason: event.payload.detail ?? event.payload.reason };
    case "quillmere.session.ended":
      return { reason: event.payload.reason };
    default:
      return {};
  }
}

function textOf(event: StoredEvent | undefined): string | undefined {
  switch (event?.type) {
    case "quillmere.item.comment_posted":
    case "quillmere.session.message_posted":
      return event.payload.text;
    case "quillmere.tracker.comment_synced":
      return event.payload.body;
    case "quillmere.item.sent_to_inbox":
    case "quillmere.session.sent_to_inbox":
      return event.payload.note;
    default:
      return undefined;
  }
}

/** Who somebody from a tracker is here. */
function mergedPeople(sql: Sql): (id: string) => string {
  return (id) =>
    sql.get<{ principal_id: string }>`
      SELECT principal_id FROM merged_people WHERE person_id = ${id}`?.principal_id ?? id;
}
