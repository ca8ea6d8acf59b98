import { type ReactNode, startTransition, useCallback, useState } from "react";

/** Around the view, in px. */
const MARGIN = "800px";

export interface DrawnWhenNearProps {
  /** The height that it is likely to take, in px. */
  height: number;
  /** Draws it right away, since it is among the first that the reader sees. */
  atOnce?: boolean;
  children: ReactNode;
}

/** Keeps the place of a part of a long list until the reader comes near. Then the part stays. */
export function DrawnWhenNear({ height, atOnce = false, children }: DrawnWhenNearProps) {
  const [isNear, setNear] = useState(atOnce || typeof IntersectionObserver === "undefined");
  const place = useCallback(
    (element: HTMLElement | null) =>
      element ? onNear(element, () => startTransition(() => setNear(true))) : undefined,
    [],
  );
  return isNear ? children : <div ref={place} style={{ blockSize: height }} />;
}

/** One observer for all: hundreds of them would take longer than what they save. */
let observer: IntersectionObserver | undefined;
const awaited = new WeakMap<Element, () => void>();

function onNear(element: Element, tell: () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (isIntersecting) awaited.get(target)?.();
      }
    },
    { rootMargin: MARGIN, scrollMargin: MARGIN },
  );
  awaited.set(element, tell);
  observer.observe(element);
  return () => observer?.unobserve(element);
}
