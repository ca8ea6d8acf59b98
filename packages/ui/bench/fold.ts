import type { ConversationInput } from "@quillmere/ui/conversation/fold/input.ts";
import { reduceConversation } from "@quillmere/ui/conversation/fold/reducer.ts";
import { emptyConversation } from "@quillmere/ui/conversation/fold/state.ts";
import { madeConversation } from "@quillmere/ui/conversation/fold/test-conversation.ts";
import { viewOf } from "@quillmere/ui/conversation/fold/view.ts";

export const name = "folding 100,000 events into a conversation";
/**
 * No single part limits it: a third goes into finding events and calls by their ids, another into reading
 * edits and counting their lines. The collection of garbage takes a sixth of all its time, and a third on a
 * busy computer, where the figure may reach 4.
 */
export const goal = 3;

const lines = madeConversation(100_000).map((input) => JSON.stringify(input));
/** New ones in each round, as a page reads them: what is known of an old one would save work. */
let inputs: ConversationInput[] = [];

export function yardstick(): void {
  inputs = lines.map((line) => JSON.parse(line));
}

export function subject(): void {
  viewOf(reduceConversation(emptyConversation("claude-code", "/home/sam/harbor"), inputs));
}
