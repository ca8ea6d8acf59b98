import { type RefCallback, useCallback } from "react";

const scrolls = new Map<string, number>();

/** A part that stands where the person left it when it comes back, as another tab's does. */
export function useKeptScroll(name: string): RefCallback<HTMLElement> {
  return useCallback(
    (part) => {
      if (!part) return;
      part.scrollTop = scrolls.get(name) ?? 0;
      const keep = () => void scrolls.set(name, part.scrollTop);
      part.addEventListener("scroll", keep, { passive: true });
      return () => part.removeEventListener("scroll", keep);
    },
    [name],
  );
}
