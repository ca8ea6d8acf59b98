import { useEffect, useRef } from "react";

/** What git and capture tell of a turn is there a moment after its last words. */
const SETTLED_MS = 3_000;

/** Reads anew whenever the session has come to stand another way, and once more when that has settled. */
export function useReloadAfter(status: string, reload: () => Promise<void>) {
  const last = useRef(status);
  useEffect(() => {
    if (last.current === status) return;
    last.current = status;
    void reload();
    const timer = setTimeout(() => void reload(), SETTLED_MS);
    return () => clearTimeout(timer);
  }, [status, reload]);
}
