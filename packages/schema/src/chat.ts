import { z } from "zod";
import { SourceKey } from "./events/envelope.ts";
import { filled } from "./events/fields.ts";
import { EMAIL } from "./ids.ts";

/**
 * What an outside chat service reports. A message is known by its channel and its `ts`, a reply
 * also by the `threadTs` of the message that opened the thread.
 */
export const ChatMessageRef = z.object({ channel: filled, ts: filled });
export type ChatMessageRef = z.infer<typeof ChatMessageRef>;

export const ChatMessagePosted = ChatMessageRef.extend({
  threadTs: filled.optional(),
  text: z.string(),
  author: SourceKey,
});
export type ChatMessagePosted = z.infer<typeof ChatMessagePosted>;

export const ChatMessageChanged = ChatMessageRef.extend({ text: z.string(), author: SourceKey });
export type ChatMessageChanged = z.infer<typeof ChatMessageChanged>;

export const ChatChannelRef = z.object({ channel: filled });
export type ChatChannelRef = z.infer<typeof ChatChannelRef>;

export const ChatChannelCreated = ChatChannelRef.extend({ name: filled, creator: SourceKey });
export type ChatChannelCreated = z.infer<typeof ChatChannelCreated>;

export const ChatChannelNamed = ChatChannelRef.extend({
  name: filled,
  previousName: filled.optional(),
});
export type ChatChannelNamed = z.infer<typeof ChatChannelNamed>;

export const ChatMemberRef = ChatChannelRef.extend({ member: SourceKey });
export type ChatMemberRef = z.infer<typeof ChatMemberRef>;

export const ChatMemberJoined = ChatMemberRef.extend({ inviter: SourceKey.optional() });
export type ChatMemberJoined = z.infer<typeof ChatMemberJoined>;

export const ChatUser = z.object({
  user: SourceKey,
  displayName: filled.optional(),
  email: z.string().regex(EMAIL).optional(),
});
export type ChatUser = z.infer<typeof ChatUser>;

export const ChatUserProfile = ChatUser.extend({ title: z.string().optional() });
export type ChatUserProfile = z.infer<typeof ChatUserProfile>;
