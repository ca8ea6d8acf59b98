import { useLayoutEffect, useState } from "react";
import type { ConversationProps } from "./conversation-props.ts";

/** A thread of so many items may be shorter than the view: what comes above it later pushes it down. */
const SHORT_ITEMS = 20;
const PATIENCE_MS = 1_000;
/** The list measures a new row in its next frames, and only then makes room for it. */
const MEASURED_MS = 50;

/** Whether a short thread waits a moment for what stands above it. */
export function useHeldThread(
  { view, hasOlder }: Pick<ConversationProps, "view" | "hasOlder">,
  isTopToCome: boolean,
): boolean {
  const { length } = view.items;
  const isWaiting = isTopToCome && !hasOlder && length > 0 && length <= SHORT_ITEMS;
  const [isHeld, setHeld] = useState(false);
  useLayoutEffect(() => {
    if (isWaiting) setHeld(true);
    const timer = setTimeout(() => setHeld(false), isWaiting ? PATIENCE_MS : MEASURED_MS);
    return () => clearTimeout(timer);
  }, [isWaiting]);
  return isHeld;
}
