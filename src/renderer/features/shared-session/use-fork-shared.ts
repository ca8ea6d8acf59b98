import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { ForkSession } from "@quillmere/ui/session/fork-dialog.tsx";
import { useCallback } from "react";
import { useBridge, useNavigate } from "../../shell/shell-context.ts";

/** Goes on with a teammate's published session in one of the person's own, in a tab beside it. */
export function useForkShared(sessionId: string, owner: string): ForkSession {
  const { why } = useBridge();
  const navigate = useNavigate();
  return useCallback(
    async (atEventId) => {
      const forked = why.forkSession(sessionId, atEventId ?? null, owner);
      const { intoSessionId } = await forked.catch((cause: unknown) => {
        throw new Error(ipcSentence(cause), { cause });
      });
      navigate.open({ kind: "session", id: intoSessionId });
    },
    [why, navigate, sessionId, owner],
  );
}
