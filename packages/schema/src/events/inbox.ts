import { z } from "zod";
import { PrincipalRef } from "./envelope.ts";
import { filled, inSession, inWorkspace } from "./fields.ts";

export const InboxRecipients = z.array(PrincipalRef).min(1).max(20);
export type InboxRecipients = z.infer<typeof InboxRecipients>;

export const InboxNote = z.string().max(2000).optional();
export type InboxNote = z.infer<typeof InboxNote>;

export const ItemSentToInbox = z.object({
  /** The item's natural key. */
  itemId: filled,
  ...inWorkspace,
  to: InboxRecipients,
  note: InboxNote,
});
export type ItemSentToInbox = z.infer<typeof ItemSentToInbox>;

export const SessionSentToInbox = z.object({ ...inSession, to: InboxRecipients, note: InboxNote });
export type SessionSentToInbox = z.infer<typeof SessionSentToInbox>;

/** Only `to` may read it. For a subagent, `sessionId` is its root session. */
export const InboxSessionNotice = z.object({ ...inSession, to: PrincipalRef });
export type InboxSessionNotice = z.infer<typeof InboxSessionNotice>;
