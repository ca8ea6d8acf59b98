import type { InboxRowKind } from "@quillmere/schema/inbox.ts";
import { trackerPersonId } from "../entity-ids.ts";
import { storeTime } from "../store/checked-event.ts";
import type { StoredEvent } from "../store/event-log.ts";

/** What a first sync of a tracker brings is no news when it is older than this. */
const NEWS_MS = 7 * 24 * 60 * 60 * 1000;

/** What an event tells of one object (an issue, a session, a team or a project) for people's inboxes. */
export interface InboxFact {
  eventId: string;
  at: string;
  /** Absent: it only says whom later news concern. */
  kind?: InboxRowKind;
  /** Null where it is nobody's act. */
  actorId: string | null;
  /** People whom the event itself names. */
  named?: string[];
  /** An issue is theirs from now on; null: nobody's. */
  assigneeId?: string | null;
  /** From a tracker: the first sync also says who had the issue before it. */
  isSynced?: true;
  isCreation?: true;
  leadIds?: string[];
  /** A tracker's comment, the same in each of its versions. */
  commentId?: string;
  isDeleted?: true;
  /** It happened long before anybody here could know. */
  isOld?: true;
  /** Its session was copied from another log, which has told people already. */
  isCopy?: true;
}

export function inboxFactIn(event: StoredEvent): InboxFact | undefined {
  // A fork tells the same again.
  const told = event.from === "fork" ? undefined : toldBy(event);
  if (!told) return undefined;
  const { id: eventId, occurredAt: at, actor, from } = event;
  return { eventId, at, actorId: actor.id, ...(from === "copy" && { isCopy: true }), ...told };
}

function toldBy(event: StoredEvent): Partial<InboxFact> | undefined {
  switch (event.type) {
    case "quillmere.item.created": {
      const assigneeId = event.payload.assignee?.id;
      return { isCreation: true, ...(assigneeId && assignment(assigneeId)) };
    }
    case "quillmere.item.assigned":
      return assignment(event.payload.assignee?.id ?? null);
    case "quillmere.item.status_changed":
      return { kind: "item_status" };
    case "quillmere.item.comment_posted":
      return { kind: "comment", named: idsOf(event.payload.mentions) };
    case "quillmere.tracker.issue_synced": {
      const { assignee, provider, updatedAt } = event.payload;
      if (assignee === undefined) return undefined;
      const assigneeId = assignee && trackerPersonId(provider, assignee.id);
      return { assigneeId, at: storeTime(updatedAt), isSynced: true };
    }
    case "quillmere.tracker.comment_synced":
      return syncedComment(event);
    case "quillmere.session.message_posted": {
      const { origin, role, mentions = [] } = event.payload;
      if (origin !== "chat" || role === "assistant") return undefined;
      if (mentions.length === 0) return { kind: "session_message" };
      return { kind: "session_mention", named: idsOf(mentions) };
    }
    case "quillmere.session.run_ended":
    case "quillmere.session.ended":
      return event.payload.reason === "error"
        ? { kind: "session_failed", actorId: null }
        : undefined;
    case "quillmere.inbox.session_noticed":
      return { kind: "session_concluded", actorId: null, named: [event.payload.to.id] };
    case "quillmere.session.sent_to_inbox":
    case "quillmere.item.sent_to_inbox":
      return { kind: "forwarded", named: idsOf(event.payload.to) };
    case "quillmere.team.created":
      return { kind: "team_added", named: idsOf(event.payload.members) };
    case "quillmere.team.member_added":
      return { kind: "team_added", named: [event.payload.member.id] };
    case "quillmere.project.created":
    case "quillmere.project.updated": {
      const { lead, leads = lead === undefined ? undefined : [lead] } = event.payload;
      const leadIds = leads?.flatMap((one) => one?.id ?? []);
      return leadIds && { kind: "project_lead", leadIds };
    }
    default:
      return undefined;
  }
}

function assignment(assigneeId: string | null): Partial<InboxFact> {
  return { assigneeId, ...(assigneeId && { kind: "item_assigned", named: [assigneeId] }) };
}

function syncedComment({
  payload,
  ingestedAt,
  actor,
}: Extract<StoredEvent, { type: "quillmere.tracker.comment_synced" }>): Partial<InboxFact> {
  const { provider, externalId, author, deleted, body } = payload;
  const at = storeTime(payload.createdAt);
  const isOld = Date.parse(ingestedAt) - Date.parse(at) > NEWS_MS;
  return {
    kind: "comment",
    at,
    commentId: externalId,
    actorId: author ? trackerPersonId(provider, author.id) : actor.id,
    ...(isOld && { isOld }),
    ...((deleted || body === "") && { isDeleted: true }),
  };
}

const idsOf = (people: readonly { id: string }[] = []) => people.map(({ id }) => id);
