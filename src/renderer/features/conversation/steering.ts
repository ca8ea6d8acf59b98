import type { AgentQuestionAnswers } from "@quillmere/schema/events/runs.ts";
import { type ConversationSource, tailSource } from "@quillmere/ui/conversation/fold/source.ts";
import type { MessageTarget } from "@quillmere/ui/conversation/steering/composer-target.ts";
import type { ConfirmedInterrupt } from "@quillmere/ui/conversation/steering/steering-composer.tsx";
import { isShutOut } from "@quillmere/ui/errors/failure.ts";
import { type DesktopApi, desktopApiErrorCode, noAnswerSentence } from "../../lib/procedures.ts";

/** `onShutOut` hears that the reader may not see the session any more. */
export function sessionSource(
  api: DesktopApi,
  sessionId: string,
  onShutOut: () => void,
): ConversationSource {
  const heard = <Answer>(answer: Promise<Answer>) =>
    answer.catch((error: unknown) => {
      if (isShutOut(error)) onShutOut();
      throw error;
    });
  return tailSource({
    tail: (since) => heard(api.query("terminal.tail", { sessionId, since })),
    page: (wanted) => heard(api.query("terminal.page", { sessionId, ...wanted })),
    state: () => api.query("terminal.state", { sessionId }),
  });
}

/** What a person may write into one session. Each press is a request of its own. */
export function steer(api: DesktopApi, sessionId: string, now: () => number = Date.now) {
  return {
    send: (text: string, target: MessageTarget = "agent", presentAtConfirm?: string[]) =>
      api.mutate("terminal.postMessage", { sessionId, text, target, presentAtConfirm }),
    interrupt: (confirmed?: ConfirmedInterrupt) =>
      api.mutate("terminal.interrupt", { sessionId, ...confirmed }),
    stop: () =>
      api.mutate("sessions.stop", { sessionId, idempotencyKey: `stop:${sessionId}:${now()}` }),
    stopBackground: (jobs: string[]) =>
      api.mutate("sessions.stop", {
        sessionId,
        jobs,
        idempotencyKey: `stop-jobs:${sessionId}:${jobs.join(",")}:${now()}`,
      }),
    answerPermission: (requestId: string, optionId: string, answers?: AgentQuestionAnswers) =>
      api.mutate("sessions.answerPermission", {
        sessionId,
        requestId,
        optionId,
        ...(answers && { answers }),
      }),
  };
}

type SteerAction = "send" | "answer" | "stop" | "stop_jobs" | "fork" | "interrupt" | "open";

const NOT_YOURS = "You cannot fork this session. It is not one you can see.";

/** Refusals that mean something else for one action than for the others. */
const OWN_REFUSALS: Partial<Record<SteerAction, Readonly<Record<string, string>>>> = {
  answer: {
    CONFLICT: "Someone else answered first.",
    NOT_FOUND: "That request is no longer open.",
    BAD_REQUEST: "That answer is not one of the options.",
  },
  stop: {
    PRECONDITION_FAILED: "This session runs outside Quillmere, so it cannot be stopped from here.",
  },
  stop_jobs: {
    PRECONDITION_FAILED:
      "This session runs outside Quillmere, so its jobs cannot be stopped from here.",
  },
  fork: { NOT_FOUND: NOT_YOURS, FORBIDDEN: NOT_YOURS },
};

/** Why something could not be done with a session, as a sentence for the person. */
export function steerError(error: unknown, action: SteerAction = "send"): string {
  const code = desktopApiErrorCode(error) ?? "";
  const own = OWN_REFUSALS[action]?.[code];
  if (own) return own;
  const words = error instanceof Error ? error.message : "";
  if ((code === "BAD_REQUEST" || code === "DISK_FULL") && words) return words;
  if (code === "NOT_FOUND") return "This session is no longer available to you.";
  if (code === "FORBIDDEN") return "You cannot steer this session.";
  return (
    noAnswerSentence(error) ?? "Could not reach Quillmere. Check your connection and try again."
  );
}
