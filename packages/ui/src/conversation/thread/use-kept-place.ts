import { type RefObject, useEffect, useEffectEvent, useLayoutEffect } from "react";
import { ITEM_ATTR, itemOf } from "./items.ts";
import type { FollowController } from "./use-follow.ts";

interface Place {
  /** The row in the middle of the view. */
  rowId: string;
  /** The newest item then. */
  newestId: string;
}

/** Where sessions were read when the person looked elsewhere. */
const places = new Map<string, Place>();

export interface KeptPlaceOptions {
  sessionId: string;
  rows: readonly { id: string }[];
  /** The newest item's. */
  newestId: string | undefined;
  thread: Pick<FollowController, "scrollRef" | "following" | "reveal">;
  /** Something else decides what is shown. */
  isSent: boolean;
}

/**
 * Who comes back to a session reads on where they were. One that has gone on meanwhile shows its end:
 * that is what they come for.
 */
export function useKeptPlace(options: KeptPlaceOptions): void {
  const { sessionId, rows, newestId, thread, isSent } = options;
  const { scrollRef, following, reveal } = thread;

  const leave = useEffectEvent(() => {
    const rowId = following ? undefined : middleRow(scrollRef);
    if (rowId && newestId) places.set(sessionId, { rowId, newestId });
    else places.delete(sessionId);
  });
  useLayoutEffect(() => () => leave(), []);

  const comeBack = useEffectEvent(() => {
    const place = places.get(sessionId);
    if (!place || place.newestId !== newestId || isSent) return;
    if (rows.some(({ id }) => id === place.rowId)) reveal(place.rowId);
  });
  const hasItems = newestId !== undefined;
  useEffect(() => {
    if (hasItems) comeBack();
  }, [hasItems]);
}

function middleRow({ current: scroller }: RefObject<HTMLElement | null>): string | undefined {
  if (!scroller) return undefined;
  const { top, height } = scroller.getBoundingClientRect();
  const rows = [...scroller.querySelectorAll(`[${ITEM_ATTR}]`)];
  const middle = rows.find((row) => row.getBoundingClientRect().bottom > top + height / 2);
  return itemOf(middle ?? null);
}
