import { type RefObject, useEffect, useEffectEvent } from "react";
import { flushSync } from "react-dom";
import { usePlatform } from "../../keyboard/shortcut.tsx";
import { matchesShortcut } from "../../keyboard/shortcuts.ts";
import { isTypingTarget } from "../../keyboard/typing.ts";

export interface WholeThread {
  list: RefObject<HTMLElement | null>;
  /** Reads what is not here yet. */
  readAll: (() => Promise<void>) | undefined;
  drawAll: () => void;
}

/**
 * Ctrl+A selects the thread, from its beginning: the browser would take the app's frame, and of the
 * thread only the rows in sight.
 */
export function useSelectWhole({ list, readAll, drawAll }: WholeThread): void {
  const platform = usePlatform();
  const press = useEffectEvent(async (event: KeyboardEvent) => {
    const { target, defaultPrevented } = event;
    if (defaultPrevented || !matchesShortcut(event, "mod+a", platform)) return;
    // Until something in the thread is clicked, the focus is on the page around it or on what led there.
    if (!list.current || !(target instanceof Element) || isTypingTarget(target)) return;
    const isHidden = getComputedStyle(list.current).visibility === "hidden";
    if (isHidden || target.closest("[aria-modal]")) return;
    event.preventDefault();
    // Nothing is selected until all of it can be: whoever copies too soon would miss the rest unawares.
    getSelection()?.removeAllRanges();
    await readAll?.();
    const hasGoneOn = getSelection()?.rangeCount !== 0 || isTypingTarget(document.activeElement);
    if (!list.current || hasGoneOn) return;
    flushSync(drawAll);
    getSelection()?.selectAllChildren(list.current);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => void press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
