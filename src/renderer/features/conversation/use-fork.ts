import { forkAgent } from "@quillmere/session-runtime/fork-agent.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { ForkSession } from "@quillmere/ui/session/fork-dialog.tsx";
import { useCallback } from "react";
import { useApi, useBridge, useNavigate } from "../../shell/shell-context.ts";
import { steerError } from "./steering.ts";

/** The stamp of the agent that goes on with a fork of such a session, unless another one is named. */
export function useForkAgent(source: string | null | undefined): string | undefined {
  const api = useApi();
  const { data: machines } = useScreenData(() => api.query("runtimes.mine"), "machines");
  return machines && forkAgent(source, machines);
}

/** Forks a session, into another agent's own tool when one is named, and opens the fork. */
export function useFork(sessionId: string): ForkSession {
  const api = useApi();
  const { why } = useBridge();
  const navigate = useNavigate();
  return useCallback(
    async (atEventId, agent) => {
      const forked = agent
        ? why.forkSession(sessionId, atEventId, null, agent)
        : api.mutate("sessions.fork", { sessionId, ...(atEventId && { atEventId }) });
      const { intoSessionId } = await forked.catch((cause: unknown) => {
        throw new Error(agent ? ipcSentence(cause) : steerError(cause, "fork"), { cause });
      });
      navigate.open({ kind: "session", id: intoSessionId });
    },
    [api, why, navigate, sessionId],
  );
}
