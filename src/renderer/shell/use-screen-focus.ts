import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

const MOMENT_MS = 100;

/**
 * Each new place has the focus, so that the keyboard goes on from there and Enter does not run what was
 * pressed before. It stays on the button or link that led there, and on a part of the screen that took
 * it already.
 */
export function useScreenFocus(place: string | undefined): RefObject<HTMLDivElement | null> {
  const screen = useRef<HTMLDivElement>(null);
  const shown = useRef(place);
  const isPressed = useLastWasPress();
  useFallenFocus(screen);
  useLayoutEffect(() => {
    if (shown.current === place) return undefined;
    shown.current = place;
    const focused = document.activeElement;
    if (focused instanceof HTMLElement && focused === screen.current) return focusAnew(focused);
    const isKept = isPressed.current && focused !== document.body;
    if (!isKept && !screen.current?.contains(focused)) {
      screen.current?.focus({ preventScroll: true });
    }
    return undefined;
  }, [place, isPressed]);
  return screen;
}

/** A screen reader tells only of what had no focus, and needs a moment to see that. */
function focusAnew(element: HTMLElement): () => void {
  element.blur();
  const timer = setTimeout(() => focusIfFree(element), MOMENT_MS);
  return () => clearTimeout(timer);
}

/** A button may go once it has done its part, as "Mark done" does: then the screen has the focus. */
function useFallenFocus(screen: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = screen.current;
    if (!element) return undefined;
    let focused: EventTarget | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const note = ({ target }: FocusEvent) => {
      focused = target;
    };
    // No event tells of a focus that goes with its element. Who has a better place for it comes first.
    const changes = new MutationObserver(() => {
      if (!(focused instanceof Node) || focused.isConnected) return;
      focused = null;
      clearTimeout(timer);
      timer = setTimeout(() => focusIfFree(element), MOMENT_MS);
    });
    element.addEventListener("focusin", note);
    changes.observe(element, { childList: true, subtree: true });
    return () => {
      element.removeEventListener("focusin", note);
      changes.disconnect();
      clearTimeout(timer);
    };
  }, [screen]);
}

function focusIfFree(element: HTMLElement): void {
  if (document.activeElement === document.body) element.focus({ preventScroll: true });
}

/** Whether the last thing that happened here was a press on something, by pointer or Enter. */
function useLastWasPress(): RefObject<boolean> {
  const isPressed = useRef(false);
  useEffect(() => {
    const following = new AbortController();
    const how = { capture: true, signal: following.signal };
    const note = (is: boolean) => () => {
      isPressed.current = is;
    };
    window.addEventListener("click", note(true), how);
    window.addEventListener("keydown", note(false), how);
    window.addEventListener("blur", note(false), how);
    return () => following.abort();
  }, []);
  return isPressed;
}
