import { EVENT_ID } from "@quillmere/schema/ids.ts";
import type { HeldConversation } from "./held-conversations.ts";
import type { ConversationInput } from "./input.ts";
import type { ConversationItem } from "./item.ts";
import type { ConversationState } from "./state.ts";
import { type ConversationViewModel, settle } from "./view.ts";

/** Whether inputs that go on to the newest reach back to an event. Only messages come without gaps. */
export function reachesBackTo(inputs: readonly ConversationInput[], eventId: string): boolean {
  const isEarlier = ({ kind, id }: ConversationInput) =>
    kind === "message" && EVENT_ID.test(eventId) && id <= eventId;
  return inputs.some((input) => input.id === eventId || isEarlier(input));
}

/** An ending belongs after the newest part alone. */
export function withoutEnding(inputs: readonly ConversationInput[]): ConversationInput[] {
  return inputs.filter(({ kind }) => kind !== "ended");
}

/** Whether an older part has come as far as the newest one begins. */
export function meets(older: HeldConversation, newest: HeldConversation): boolean {
  const ids = messageIds(newest);
  return older.inputs.some(({ id }) => ids.has(id));
}

/** Both as one, with nothing missing between them. */
export function joined(older: HeldConversation, newest: HeldConversation): HeldConversation {
  const [first] = messageIds(newest);
  const isFurtherBack = first === undefined || messageIds(older).has(first);
  const { olderCursor } = isFurtherBack ? older : newest;
  return { ...newest, inputs: [...older.inputs, ...newest.inputs], olderCursor };
}

function messageIds({ inputs }: HeldConversation): ReadonlySet<string> {
  return new Set(inputs.flatMap(({ kind, id }) => (kind === "message" ? [id] : [])));
}

/** The session as it stands now, with an older part of its thread. */
export function withPast(
  view: ConversationViewModel,
  { items }: ConversationState,
): ConversationViewModel {
  const open = new Set(view.needsInput);
  const past = settle(items, true).items.map((item) => (open.has(item.id) ? item : closed(item)));
  return { ...view, items: past, finalId: undefined };
}

/** Its answer came later than this part. */
function closed(item: ConversationItem): ConversationItem {
  if (item.kind === "question" && item.state === "open") return { ...item, state: "closed" };
  if (item.kind === "permission" && item.state === "open") return { ...item, state: "expired" };
  return item;
}
