import type { ConversationInput } from "./input.ts";

const MAX_HELD = 8;

/** What a page held when it was last read. */
export interface HeldConversation {
  inputs: readonly ConversationInput[];
  cursor?: string;
  olderCursor?: string;
}

/** The conversations opened last: one that opens again reads only what came after. */
const held = new Map<string, HeldConversation>();

export function heldConversation(key: string): HeldConversation | undefined {
  const entry = held.get(key);
  return entry?.cursor ? entry : undefined;
}

export function holdConversation(key: string, conversation: HeldConversation): void {
  held.delete(key);
  held.set(key, conversation);
  const [oldest] = held.keys();
  if (held.size > MAX_HELD && oldest !== undefined) held.delete(oldest);
}

export function evictConversation(key: string): void {
  held.delete(key);
}
