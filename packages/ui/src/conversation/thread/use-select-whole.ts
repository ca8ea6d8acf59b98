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
    if (!list.current || !(target instanceof Node) || isTypingTarget(target)) return;
    // The page around the thread has the focus until something in it is clicked.
    if (!target.contains(list.current) && !list.current.contains(target)) return;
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
