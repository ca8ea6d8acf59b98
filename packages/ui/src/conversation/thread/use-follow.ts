import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { findItem, findItemOrEvent } from "./items.ts";
import { ScrollingHand } from "./scrolling-hand.ts";
import type { ThreadListHandle } from "./thread-list.tsx";

/** As close to its end, in px, a thread counts as read to the end. */
const SLACK = 48;

/** A far row is there a few frames after the list was asked for it. */
const MOST_FRAMES = 20;

/** Whether a scroller shows its end. All in px. */
export function isAtBottom(top: number, height: number, whole: number, slack = SLACK): boolean {
  return whole - (top + height) <= slack;
}

/** The waiting item after the current one, round and round. */
function nextNeedsInput(ids: readonly string[], current?: string): string | undefined {
  return ids[current === undefined ? 0 : (ids.indexOf(current) + 1) % ids.length];
}

export interface FollowOptions {
  /** Grows whenever the thread's content does; 0 while there is no end to follow. */
  contentVersion: number;
  /** The items that wait for the person. */
  needsInput?: readonly string[];
  list?: RefObject<ThreadListHandle | null>;
  /** In px from the top: where the person left the thread. Left out: at its end. */
  start?: number;
}

export interface FollowController {
  scrollRef: RefObject<HTMLDivElement | null>;
  /** New rows come into view by themselves. */
  following: boolean;
  atBottom: boolean;
  /** Goes to the end and stays there. */
  follow: () => void;
  /** Goes to the next item that waits for the person, and answers which. */
  jumpToNeedsInput: () => string | undefined;
  /** Brings an item, or an event in one, to the middle of the view. */
  reveal: (id: string) => void;
}

/**
 * Keeps a thread at its end while the person reads there. Scrolling up lets go of it, scrolling back
 * down takes it up again.
 */
export function useFollow(options: FollowOptions): FollowController {
  const { contentVersion, needsInput = [], list, start } = options;
  const scrollRef = useRef<HTMLDivElement>(null);
  const [following, setFollowing] = useState(start === undefined);
  const [atBottom, setAtBottom] = useState(start === undefined);
  const jumpedTo = useRef<string>(undefined);
  const hand = useRef(new ScrollingHand());

  const goToEnd = () => {
    const scroller = scrollRef.current;
    if (list?.current) list.current.toEnd();
    else scroller?.scrollTo({ top: scroller.scrollHeight });
  };
  const catchUp = useEffectEvent(() => {
    if (following && contentVersion > 0) goToEnd();
  });
  const keepAtEnd = useEffectEvent(() => hand.current.whenFree(() => catchUp()));
  const readScroll = useEffectEvent((isPulledUp: boolean) => {
    const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = scrollRef.current ?? {};
    const isAtEnd = isAtBottom(scrollTop, clientHeight, scrollHeight);
    // Rows that are still being measured may move the end away: only the person lets go of it.
    if (!isAtEnd && following && !isPulledUp) return;
    setAtBottom(isAtEnd);
    setFollowing(isAtEnd && contentVersion > 0);
    if (!isAtEnd) list?.current?.letGo();
  });

  useLayoutEffect(() => keepAtEnd(), [contentVersion]);
  const goToStart = useEffectEvent(() => {
    if (start !== undefined) scrollRef.current?.scrollTo({ top: start });
  });
  useLayoutEffect(() => goToStart(), []);
  // A thread without rows has no scroller yet.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useLayoutEffect(() => setScroller(scrollRef.current));
  useEffect(() => {
    if (!scroller) return undefined;
    const sizes = new ResizeObserver(keepAtEnd);
    sizes.observe(scroller);
    // A plain scroller has its rows in one child. What the person opens in it stays where it is.
    const grown = new ResizeObserver(() => hand.current.isFree && catchUp());
    if (!list && scroller.firstElementChild) grown.observe(scroller.firstElementChild);
    const stop = hand.current.watch(scroller, readScroll);
    return () => {
      sizes.disconnect();
      grown.disconnect();
      stop();
    };
  }, [scroller]);

  const show = (find: typeof findItem, id: string, shown?: (item: HTMLElement) => void) => {
    setFollowing(false);
    const settle = () => {
      const item = find(scrollRef.current, id);
      if (!item) return false;
      list?.current?.letGo();
      item.scrollIntoView({ block: "center" });
      shown?.(item);
      return true;
    };
    if (settle()) return;
    list?.current?.reveal(id);
    trySoon(settle);
  };
  return {
    scrollRef,
    following,
    atBottom,
    follow: () => {
      setFollowing(true);
      setAtBottom(true);
      goToEnd();
    },
    jumpToNeedsInput: () => {
      jumpedTo.current = nextNeedsInput(needsInput, jumpedTo.current);
      if (jumpedTo.current !== undefined) show(findItem, jumpedTo.current, focusFirstButton);
      return jumpedTo.current;
    },
    reveal: (id) => show(findItemOrEvent, id),
  };
}

function trySoon(settle: () => boolean, frames = MOST_FRAMES): void {
  if (frames > 0) requestAnimationFrame(() => settle() || trySoon(settle, frames - 1));
}

function focusFirstButton(item: HTMLElement): void {
  item
    .querySelector<HTMLElement>("button:enabled:not([aria-disabled='true'])")
    ?.focus({ preventScroll: true });
}
