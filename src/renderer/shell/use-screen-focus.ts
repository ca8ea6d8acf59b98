import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * When what had the focus goes with its screen, the next screen has it, so that the keyboard goes on
 * from there. A screen that takes the focus itself keeps it.
 */
export function useScreenFocus(place: string): RefObject<HTMLDivElement | null> {
  const screen = useRef<HTMLDivElement>(null);
  const shown = useRef(place);
  useLayoutEffect(() => {
    const isNew = shown.current !== place;
    shown.current = place;
    if (isNew && document.activeElement === document.body) {
      screen.current?.focus({ preventScroll: true });
    }
  }, [place]);
  return screen;
}
