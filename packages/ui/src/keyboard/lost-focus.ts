import { type RefObject, useEffectEvent, useLayoutEffect } from "react";

/** Hears that the element goes with the focus in it, which else falls to the page. */
export function useLostFocus(
  element: RefObject<HTMLElement | null>,
  onLost: (element: HTMLElement) => void,
): void {
  const tell = useEffectEvent(onLost);
  useLayoutEffect(() => {
    const own = element.current;
    return () => {
      if (own?.contains(document.activeElement)) tell(own);
    };
  }, [element]);
}
