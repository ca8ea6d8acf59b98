import { useEffect, useState } from "react";
import type { ConversationProps } from "./conversation-props.ts";

/** A thread of so many items may be shorter than the view: what comes above it later pushes it down. */
const SHORT_ITEMS = 20;
const PATIENCE_MS = 2_000;

/** Whether a short thread waits a moment for what stands above it. */
export function useHeldThread(
  { view, hasOlder }: Pick<ConversationProps, "view" | "hasOlder">,
  isTopToCome: boolean,
): boolean {
  const { length } = view.items;
  const isWaiting = isTopToCome && !hasOlder && length > 0 && length <= SHORT_ITEMS;
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setTimeout(() => setOver(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isWaiting]);
  return isWaiting && !isOver;
}
