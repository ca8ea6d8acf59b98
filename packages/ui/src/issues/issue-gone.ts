import { useEffect, useEffectEvent } from "react";

/** Told to the window once an issue is deleted, or found to be gone; its detail is the issue's id. */
const EVENT = "quillmere:issue-gone";

export function announceIssueGone(entityId: string): void {
  window.dispatchEvent(new CustomEvent(EVENT, { detail: entityId }));
}

/** For lists that remember issues. */
export function useIssueGone(forget: (entityId: string) => void): void {
  const run = useEffectEvent(forget);
  useEffect(() => {
    const listen = (event: Event) => {
      if (event instanceof CustomEvent) run(event.detail);
    };
    window.addEventListener(EVENT, listen);
    return () => window.removeEventListener(EVENT, listen);
  }, []);
}
