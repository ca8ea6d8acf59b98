import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { nameInSentence, oneLine } from "@quillmere/schema/words.ts";
import { issueHref, sessionHref } from "../links/hrefs.ts";
import { issueIn, nameIn, type Roster } from "./inbox-model.ts";

/** Something that a person did to the reader, for a notification. */
export interface InboxNotice {
  kind: "mention" | "assignment";
  title: string;
  body: string;
  href: string;
  /** The row's. */
  key: string;
}

interface Reader {
  meId: string | undefined;
  roster: Roster;
}

const BODY_LENGTH = 140;

/**
 * What is new since the rows that were seen before. The first look tells of nothing: it only notes what
 * is there. A row is told once, even when it leaves the list and comes back.
 */
export function diffInbox(
  seen: ReadonlySet<string> | undefined,
  rows: readonly InboxRow[],
  reader: Reader,
): { seen: ReadonlySet<string>; notices: InboxNotice[] } {
  const fresh = seen ? rows.filter(({ key }) => !seen.has(key)) : [];
  return {
    seen: new Set([...(seen ?? []), ...rows.map(({ key }) => key)]),
    notices: fresh.flatMap((row) => noticeOf(row, reader) ?? []),
  };
}

function noticeOf(row: InboxRow, { meId, roster }: Reader): InboxNotice | undefined {
  const { read, archived, deletedAt } = row.state;
  const actor = roster.get(row.actorPrincipalId ?? "");
  const isOpen = !read && !archived && deletedAt === null;
  const isDirect = (row.attention ?? "direct") === "direct";
  if (!isOpen || !isDirect || actor?.kind !== "human" || actor.id === meId) return undefined;
  const who = nameInSentence(nameIn(roster, actor.id) ?? "Someone");
  const issue = issueIn(row);
  const { key } = row;
  if (row.kind === "item_assigned") {
    return {
      kind: "assignment",
      key,
      body: issue?.title ?? "",
      title: `${who} assigned you ${issue?.ref ?? "an issue"}`,
      href: issue ? issueHref(issue) : "/inbox",
    };
  }
  // An older backend does not say which comments name the reader.
  const isMention = row.kind === "session_mention" || (row.kind === "comment" && row.attention);
  if (!isMention) return undefined;
  const where = row.session?.title ?? issue?.ref ?? "Quillmere";
  return {
    kind: "mention",
    key,
    body: oneLine(row.text ?? "", BODY_LENGTH),
    title: `${who} mentioned you in ${where}`,
    href: placeOf(row),
  };
}

/** The very message or comment. */
function placeOf(row: InboxRow): string {
  const { session, eventId } = row;
  const issue = issueIn(row);
  if (session) return sessionHref(session, "conversation", { eventId });
  if (!issue) return "/inbox";
  return `${issueHref(issue)}${eventId ? `?event=${encodeURIComponent(eventId)}` : ""}`;
}
