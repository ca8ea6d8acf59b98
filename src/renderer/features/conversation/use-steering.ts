import type { AgentQuestionAnswers } from "@quillmere/schema/events/runs.ts";
import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import type { MessageTarget } from "@quillmere/ui/conversation/steering/composer-target.ts";
import type { ConfirmedInterrupt } from "@quillmere/ui/conversation/steering/steering-composer.tsx";
import { useMemo } from "react";
import { useSharedSessionsController } from "../../sessions/sessions.ts";
import { useApi } from "../../shell/shell-context.ts";
import { steer, steerError } from "./steering.ts";

/**
 * What the person can do with a session. Only a run that Quillmere started can be stopped, and who may
 * not steer it writes notes for its room.
 */
export function useSteering({ sessionId, kind, isReader }: SessionHead, refresh: () => void) {
  const api = useApi();
  const writes = useMemo(() => steer(api, sessionId), [api, sessionId]);
  const { refresh: refreshSessions } = useSharedSessionsController();
  /** The thread and the lists show what a write did as soon as they can, also when it was refused. */
  const act = async <Answer>(write: Promise<Answer>, action: Parameters<typeof steerError>[1]) => {
    try {
      return await write;
    } catch (cause) {
      throw new Error(steerError(cause, action), { cause });
    } finally {
      refresh();
      void refreshSessions();
    }
  };
  return {
    send: (text: string, target?: MessageTarget, presentAtConfirm?: string[]) =>
      act(writes.send(text, target, presentAtConfirm), "send"),
    answerPermission: isReader
      ? undefined
      : (requestId: string, optionId: string, answers?: AgentQuestionAnswers) =>
          act(writes.answerPermission(requestId, optionId, answers), "answer"),
    run:
      kind === "native" && !isReader
        ? {
            interrupt: (confirmed?: ConfirmedInterrupt) =>
              act(writes.interrupt(confirmed), "interrupt"),
            stop: () => act(writes.stop(), "stop"),
            stopBackground: (jobs: string[]) => act(writes.stopBackground(jobs), "stop_jobs"),
          }
        : undefined,
  };
}
