import { type RefObject, useEffect, useEffectEvent } from "react";
import { flushSync } from "react-dom";
import { usePlatform } from "../../keyboard/shortcut.tsx";
import { matchesShortcut } from "../../keyboard/shortcuts.ts";
import { isTypingTarget } from "../../keyboard/typing.ts";

/**
 * Ctrl+A selects the thread, all that is read of it: the browser would take the app's frame, and of the
 * thread only the rows in sight.
 */
export function useSelectWhole(list: RefObject<HTMLElement | null>, drawAll: () => void): void {
  const platform = usePlatform();
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { target, defaultPrevented } = event;
    if (defaultPrevented || !matchesShortcut(event, "mod+a", platform)) return;
    const isMeant = target === document.body || list.current?.contains(Object(target));
    if (!list.current || !isMeant || isTypingTarget(target)) return;
    event.preventDefault();
    flushSync(drawAll);
    getSelection()?.selectAllChildren(list.current);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
