import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** Every item of a thread carries its id in this attribute. */
export const ITEM_ATTR = "data-conversation-item";

/** So close to the end counts as there. */
const SLACK_PX = 48;

/** A list that draws only the rows near the view. */
export interface FollowedList {
  toEnd(): void;
  reveal(id: string): void;
}

export interface FollowOptions {
  /** Grows with the thread's content. */
  contentVersion: number;
  /** The ids of the items that wait for a person. */
  needsInput: readonly string[];
  list?: RefObject<FollowedList | null>;
}

export interface FollowController {
  scrollRef: RefObject<HTMLDivElement | null>;
  /** The view stays at the end while the thread grows. */
  following: boolean;
  atBottom: boolean;
  follow(): void;
  /** Goes to the next item that waits, in a circle, and answers its id. */
  jumpToNeedsInput(): string | undefined;
  /** Shows an item, or the event with this id. */
  reveal(id: string): void;
}

export function isAtBottom(
  {
    scrollTop,
    clientHeight,
    scrollHeight,
  }: Pick<HTMLElement, "scrollTop" | "clientHeight" | "scrollHeight">,
  slack = SLACK_PX,
): boolean {
  return scrollHeight - (scrollTop + clientHeight) <= slack;
}

/** The waiting id after the current one; the first when that one waits no more. */
export function nextNeedsInput(ids: readonly string[], current?: string): string | undefined {
  const place = current === undefined ? -1 : ids.indexOf(current);
  return ids[place + 1] ?? ids[0];
}

/** Keeps a thread at its end while the person reads there, and takes them to what waits for them. */
export function useFollow({ contentVersion, needsInput, list }: FollowOptions): FollowController {
  const scrollRef = useRef<HTMLDivElement>(null);
  const isPinned = useRef(true);
  const jumpedTo = useRef<string>(undefined);
  const [following, setFollowing] = useState(true);

  const pin = (pinned: boolean) => {
    isPinned.current = pinned;
    setFollowing(pinned);
  };

  const toEnd = () => {
    const scroller = scrollRef.current;
    if (list?.current) list.current.toEnd();
    else if (scroller) scroller.scrollTop = scroller.scrollHeight;
  };

  useEffect(() => {
    const scroller = scrollRef.current;
    if (!scroller) return;
    const read = () => pin(isAtBottom(scroller));
    scroller.addEventListener("scroll", read, { passive: true });
    return () => scroller.removeEventListener("scroll", read);
  }, []);

  // Before the browser draws, or the new row shows for a frame where it does not stay.
  useLayoutEffect(() => {
    if (contentVersion > 0 && isPinned.current) toEnd();
  }, [contentVersion]);

  const show = (id: string, settle: (element: HTMLElement) => void) => {
    pin(false);
    const found = itemWith(scrollRef.current, id);
    if (found) return settle(found);
    list?.current?.reveal(id);
    requestAnimationFrame(() => {
      const drawn = itemWith(scrollRef.current, id);
      if (drawn) settle(drawn);
    });
  };

  return {
    scrollRef,
    following,
    atBottom: following,
    follow() {
      pin(true);
      toEnd();
    },
    jumpToNeedsInput() {
      const id = nextNeedsInput(needsInput, jumpedTo.current);
      jumpedTo.current = id;
      if (id !== undefined) show(id, centreAndFocus);
      return id;
    },
    reveal: (id) => show(id, centre),
  };
}

function itemWith(scroller: HTMLElement | null, id: string): HTMLElement | undefined {
  const value = `"${CSS.escape(id)}"`;
  const found = scroller?.querySelector<HTMLElement>(
    `[${ITEM_ATTR}=${value}], [data-event-id=${value}]`,
  );
  return found ?? undefined;
}

const centre = (element: HTMLElement) => element.scrollIntoView({ block: "center" });

function centreAndFocus(element: HTMLElement): void {
  centre(element);
  element.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true });
}
