import { type ReactNode, startTransition, useCallback, useState } from "react";

/** Around the view, in px. */
const MARGIN = "1000px";

export interface DrawnWhenNearProps {
  /** The height it is likely to take, in px. */
  height: number;
  children: ReactNode;
}

/** Keeps the place of something long until the reader comes near. From then on it stays. */
export function DrawnWhenNear({ height, children }: DrawnWhenNearProps) {
  const [isNear, setNear] = useState(typeof IntersectionObserver === "undefined");
  const watch = useCallback((place: HTMLElement | null) => {
    if (!place) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) {
          startTransition(() => setNear(true));
        }
      },
      { rootMargin: MARGIN, scrollMargin: MARGIN },
    );
    observer.observe(place);
    return () => observer.disconnect();
  }, []);
  return isNear ? children : <div ref={watch} style={{ blockSize: height }} />;
}
