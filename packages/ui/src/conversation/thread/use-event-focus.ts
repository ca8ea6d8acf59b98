import { EVENT_ID } from "@quillmere/schema/ids.ts";
import { useEffect, useEffectEvent, useReducer, useRef, useState } from "react";
import type { ConversationItem } from "../fold/item.ts";

const FOCUS_FLASH_MS = 2_000;
/** So many older pages are read for an event before the search is given up. */
const MAX_PAGES = 20;

/** Something that stands out, or is said, for a moment. */
export function useFlash(ms = FOCUS_FLASH_MS): [string | undefined, (id: string) => void] {
  const [flash, setFlash] = useState<{ id: string }>();
  useEffect(() => {
    if (!flash) return;
    const timer = setTimeout(() => setFlash(undefined), ms);
    return () => clearTimeout(timer);
  }, [flash, ms]);
  return [flash?.id, (id) => setFlash({ id })];
}

/** The ways through a thread of which only a part is read. */
export interface ThreadHistory {
  /** An older part is shown, which does not reach to the newest. */
  isPast: boolean;
  onLoadNewer: () => void;
  /** Shows all of the thread, or as much as a window can hold. Answers whether that is all. */
  onLoadWhole: () => Promise<boolean>;
  /** Shows the part around an event, if the backend can tell where that is. */
  onGoTo: (eventId: string) => Promise<void>;
  onGoToNewest: () => void;
}

export interface EventFocus {
  sessionId: string;
  /** The event to bring into view once. */
  eventId?: string | null;
  items: readonly ConversationItem[];
  loading: boolean;
  hasOlder: boolean;
  loadingOlder: boolean;
  loadOlder: () => void;
  history?: ThreadHistory;
  onFound: (id: string) => void;
  /** Given up. `isFurtherBack`: there is more history than was searched. */
  onLost?: (isFurtherBack: boolean) => void;
  /** Found or given up. */
  onDone?: () => void;
}

/** Looks for an event in a session's history: at its place, else page by page. */
export function useEventFocus(focus: EventFocus): void {
  const { sessionId, eventId, items, loading, hasOlder, loadingOlder, history } = focus;
  const handled = useRef<string>(undefined);
  const wentTo = useRef<string>(undefined);
  const [answers, noteAnswer] = useReducer((count: number) => count + 1, 0);
  const pages = useRef(0);
  /** The session whose own items are known to be here. */
  const loadedSession = useRef<string>(undefined);

  const look = useEffectEvent(() => {
    if (loading) loadedSession.current = sessionId;
    if (!eventId) handled.current = undefined;
    if (!eventId || handled.current === eventId) return;
    const own = itemOfEvent(items, eventId);
    const isWaiting = loading || loadingOlder || loadedSession.current !== sessionId;
    if (!own && isWaiting) return;
    const found = own ?? messageBefore(items, eventId, history?.isPast);
    if (!found && history && wentTo.current !== eventId) {
      wentTo.current = eventId;
      void history.onGoTo(eventId).then(noteAnswer);
      return;
    }
    if (!found && hasOlder && pages.current < MAX_PAGES) {
      pages.current += 1;
      focus.loadOlder();
      return;
    }
    handled.current = eventId;
    wentTo.current = undefined;
    pages.current = 0;
    if (found) focus.onFound(found.id);
    else focus.onLost?.(hasOlder);
    focus.onDone?.();
  });
  useEffect(() => look(), [sessionId, eventId, items, loading, hasOlder, loadingOlder, answers]);
}

/** A message without words has no item of its own: its calls and results stand in an activity. */
export function itemOfEvent(
  items: readonly ConversationItem[],
  eventId: string,
): ConversationItem | undefined {
  return items.find(
    (item) =>
      item.id === eventId ||
      (item.kind === "activity" && item.steps.some(({ events }) => events.includes(eventId))),
  );
}

/**
 * What was remembered shows in no item: the words before it led to it. Ids of events rise with time.
 * Only messages come without gaps: other items may stand far from what came right before and after.
 */
function messageBefore(
  items: readonly ConversationItem[],
  eventId: string,
  isPast = false,
): ConversationItem | undefined {
  if (!EVENT_ID.test(eventId)) return undefined;
  const messages = items.filter(({ kind, id }) => kind === "message" && EVENT_ID.test(id));
  const isLater = isPast && !messages.some(({ id }) => id > eventId);
  return isLater ? undefined : messages.findLast(({ id }) => id < eventId);
}
