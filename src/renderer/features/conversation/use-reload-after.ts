import type { ConversationStatus } from "@quillmere/ui/conversation/view.ts";
import { useEffect, useRef } from "react";

/** Reads anew whenever the session has come to stand another way. */
export function useReloadAfter(status: ConversationStatus, reload: () => Promise<void>) {
  const last = useRef(status);
  useEffect(() => {
    if (last.current !== status) void reload();
    last.current = status;
  }, [status, reload]);
}
