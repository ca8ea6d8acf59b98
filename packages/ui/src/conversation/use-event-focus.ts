import { EVENT_ID } from "@quillmere/schema/ids.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { ConversationItem } from "./item.ts";

const FOCUS_FLASH_MS = 2_000;
/** So many older pages are read for an event before the search is given up. */
const MAX_PAGES = 20;

/** An item that stands out for a moment. */
export function useFlash(): [string | undefined, (id: string) => void] {
  const [flash, setFlash] = useState<{ id: string }>();
  useEffect(() => {
    if (!flash) return;
    const timer = setTimeout(() => setFlash(undefined), FOCUS_FLASH_MS);
    return () => clearTimeout(timer);
  }, [flash]);
  return [flash?.id, (id) => setFlash({ id })];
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
  onFound: (id: string) => void;
  /** Found or given up. */
  onDone?: () => void;
}

/** Looks for an event back through a session's history. */
export function useEventFocus(focus: EventFocus): void {
  const { sessionId, eventId, items, loading, hasOlder, loadingOlder } = focus;
  const handled = useRef<string>(undefined);
  const pages = useRef(0);
  /** The session whose own items are known to be here. */
  const loadedSession = useRef<string>(undefined);

  const look = useEffectEvent(() => {
    if (loading) loadedSession.current = sessionId;
    if (!eventId || handled.current === eventId) return;
    const own = itemOfEvent(items, eventId);
    const isWaiting = loading || loadingOlder || loadedSession.current !== sessionId;
    if (!own && isWaiting) return;
    const found = own ?? messageBefore(items, eventId);
    if (!found && hasOlder && pages.current < MAX_PAGES) {
      pages.current += 1;
      focus.loadOlder();
      return;
    }
    handled.current = eventId;
    pages.current = 0;
    if (found) focus.onFound(found.id);
    focus.onDone?.();
  });
  useEffect(() => look(), [sessionId, eventId, items, loading, hasOlder, loadingOlder]);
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

/** What was remembered shows in no item: the words before it led to it. Ids of events rise with time. */
function messageBefore(
  items: readonly ConversationItem[],
  eventId: string,
): ConversationItem | undefined {
  if (!EVENT_ID.test(eventId)) return undefined;
  return items.findLast(({ id }) => EVENT_ID.test(id) && id < eventId);
}
