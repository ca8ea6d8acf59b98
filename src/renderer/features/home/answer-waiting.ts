import type { AnswerWaiting } from "@quillmere/ui/home/waiting-row.tsx";
import { useCallback } from "react";
import { desktopApiErrorCode } from "../../lib/procedures.ts";
import { useSharedSessionsController } from "../../sessions/sessions.ts";
import { useWaitingPermissions } from "../../sessions/waiting-permissions.ts";
import { useApi } from "../../shell/shell-context.ts";

const REFUSALS = new Map([
  ["CONFLICT", "Someone already answered this prompt."],
  ["NOT_FOUND", "This prompt is no longer waiting."],
  ["FORBIDDEN", "You cannot answer prompts in this session."],
]);

/** Why an answer did not go through. */
function answerError(code: string | null, message: string): string {
  return REFUSALS.get(code ?? "") ?? (message || "The answer did not go through. Try again.");
}

/** Answers what a session asks. It is done once every list of the window shows it. */
export function useAnswerWaiting(): AnswerWaiting {
  const api = useApi();
  const sessions = useSharedSessionsController();
  const permissions = useWaitingPermissions();
  return useCallback(
    async (sessionId, requestId, optionId, answers) => {
      const answer = { sessionId, requestId, optionId, ...(answers && { answers }) };
      try {
        await api.mutate("sessions.answerPermission", answer);
      } catch (refusal) {
        const message = refusal instanceof Error ? refusal.message : "";
        throw new Error(answerError(desktopApiErrorCode(refusal), message), { cause: refusal });
      }
      await Promise.all([permissions.refresh(), sessions.refresh()]);
    },
    [api, sessions, permissions],
  );
}
