import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { CardResult, WendrelActions } from "@quillmere/ui/wendrel/actions.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import type { DesktopApi } from "../../lib/procedures.ts";
import { quietly } from "../../lib/quietly.ts";
import type { ThisRuntimeId } from "./bridge-turn.ts";

const COULD_NOT_APPLY = "Could not apply that. Try again.";
const COULD_NOT_DECLINE = "Could not decline that. Try again.";
const COULD_NOT_SEND = "Could not send that. Try again.";

/** What the cards of an answer can do on the desktop. */
export function desktopWendrelActions(
  api: DesktopApi,
  bridge: Pick<Bridge, "platform" | "openExternal">,
  thisRuntimeId: ThisRuntimeId,
  clock = Date.now,
): WendrelActions {
  return {
    apply: (threadId, proposalId, edits) =>
      decided(
        api.mutate("wendrel.applyProposal", { threadId, proposalId, ...(edits && { edits }) }),
        COULD_NOT_APPLY,
      ),
    decline: (threadId, proposalId) =>
      decided(api.mutate("wendrel.declineProposal", { threadId, proposalId }), COULD_NOT_DECLINE),
    runStatus: async (sessionId, { planFirst } = {}) => {
      const input = { sessionId, ...(planFirst && { planFirst }) };
      const answer = await api.query("wendrel.runStatus", input).catch(() => undefined);
      return answer?.ok && answer.status ? answer : undefined;
    },
    dispatchOptions: async () => {
      const [options, runtimeId] = await Promise.all([
        api.query("wendrel.dispatchOptions"),
        thisRuntimeId(),
      ]);
      return { ...options, thisRuntimeId: runtimeId, platform: bridge.platform, now: clock() };
    },
    planDecision: (sessionId, decision) =>
      okay(api.mutate("wendrel.planDecision", { sessionId, ...decision }), COULD_NOT_SEND),
    answerAsk: (sessionId, requestId, optionId, answers) => {
      const input = { sessionId, requestId, optionId, ...(answers && { answers }) };
      return okay(api.mutate("sessions.answerPermission", input), COULD_NOT_SEND);
    },
    steer: (sessionId, text) =>
      okay(api.mutate("wendrel.steer", { sessionId, text }), COULD_NOT_SEND),
    teamState: () => api.query("wendrel.teamState"),
    openExternal: (address) => quietly(bridge.openExternal(address)),
  };
}

type Answer = { ok: true; output?: unknown } | { ok: false; message?: string };

/** The backend's own words for a refusal, or the fallback. */
async function decided(
  call: Promise<Answer>,
  fallback: string,
): Promise<CardResult<{ output?: unknown }>> {
  try {
    const answer = await call;
    if (answer.ok) return { ok: true, output: answer.output };
    return { ok: false, message: answer.message || fallback };
  } catch (failure) {
    return { ok: false, message: ipcSentence(failure, fallback) };
  }
}

/** For a call that fails when it is refused. */
const okay = (call: Promise<unknown>, fallback: string): Promise<CardResult> =>
  decided(
    call.then(() => ({ ok: true })),
    fallback,
  );
