import { useEffect, useRef } from "react";

/** Reads anew when something that tells of new work has changed; nothing is known of it at first. */
export function useReadAfter(told: string | null | undefined, read: () => Promise<void>): void {
  const known = useRef(told);
  useEffect(() => {
    if (known.current && known.current !== told) void read();
    known.current = told;
  }, [told, read]);
}
