import { modelOf } from "../model/claude-source.ts";
import { originOf } from "../read-models/wendrel-origins.ts";
import { postMessage } from "../sessions/post-message.ts";
import { recordedMessages } from "../wendrel/conversation.ts";
import { applyProposal, declineProposal } from "../wendrel/decide-proposal.ts";
import { dispatchOptions } from "../wendrel/dispatch-options.ts";
import { runStatus } from "../wendrel/followed-run.ts";
import { decidePlan } from "../wendrel/plan-decision.ts";
import { teamState } from "../wendrel/team-state.ts";
import type { Router } from "./router.ts";

export const wendrelRouter: Router = {
  main: {
    "wendrel.capabilities": async (context) => ({
      model: (await modelOf(context)?.name()) ?? null,
      cloudHarnesses: [],
    }),
    "wendrel.dispatchOptions": dispatchOptions,
    "wendrel.origin": originOf,
    "wendrel.runStatus": runStatus,
    "wendrel.teamState": teamState,
    "wendrel.thread": recordedMessages,
  },
  writer: {
    "wendrel.applyProposal": applyProposal,
    "wendrel.declineProposal": declineProposal,
    "wendrel.planDecision": decidePlan,
    "wendrel.steer": (context, { sessionId, text }) => {
      postMessage(context, { sessionId, text, target: "agent" });
      return null;
    },
  },
};
