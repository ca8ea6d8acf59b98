import { useEffect, useRef } from "react";

/** Reads anew whenever the session has come to stand another way. */
export function useReloadAfter(status: string, reload: () => Promise<void>) {
  const last = useRef(status);
  useEffect(() => {
    if (last.current !== status) void reload();
    last.current = status;
  }, [status, reload]);
}
