import type { TurnEvent, WendrelProposal, WendrelRef } from "@quillmere/schema/assistant.ts";
import type { RecordedConversation, ReplyStep } from "./recorded-conversation.ts";

/** A turn on the stronger model. In US dollars. */
export interface TurnBudget {
  capUsd: number;
  /** Known once the turn is done. */
  spentUsd?: number;
}

/** A question and its answer so far. */
export interface WendrelReply {
  /** From 1, never used twice. */
  id: number;
  question: string;
  /** With the objects that it names as they came: "[[issue:FER-134]]". */
  text: string;
  steps: readonly ReplyStep[];
  refs: readonly WendrelRef[];
  proposals: readonly WendrelProposal[];
  /** Why the turn failed, as a sentence. */
  error?: string;
  streaming: boolean;
  budget?: TurnBudget;
}

export const emptyReply = (id: number, question: string): WendrelReply => ({
  id,
  question,
  text: "",
  steps: [],
  refs: [],
  proposals: [],
  streaming: true,
});

/** The turns of a past conversation. */
export const repliesFrom = ({ turns }: RecordedConversation, firstId: number): WendrelReply[] =>
  turns.map((turn, place) => ({ ...turn, id: firstId + place, streaming: false }));

/** The reply once a frame of its answer has come. Frames of later versions change nothing. */
export function applyTurnEvent(reply: WendrelReply, event: TurnEvent): WendrelReply {
  switch (event.type) {
    case "text":
      return { ...reply, text: reply.text + event.delta };
    case "retract":
      return { ...reply, text: "" };
    case "tool": {
      const { id, status, step } = event;
      return step ? { ...reply, steps: withStep(reply.steps, { id, status, step }) } : reply;
    }
    case "refs":
      return { ...reply, refs: [...reply.refs, ...event.refs] };
    case "proposal":
      return { ...reply, proposals: [...reply.proposals, event.proposal] };
    case "budget":
      return { ...reply, budget: { capUsd: event.capUsd } };
    case "error":
      return { ...reply, error: event.message };
    case "done": {
      const { budget } = reply;
      return budget ? { ...reply, budget: { ...budget, spentUsd: event.usage.costUsd } } : reply;
    }
    default:
      return reply;
  }
}

function withStep(steps: readonly ReplyStep[], step: ReplyStep): readonly ReplyStep[] {
  const place = steps.findIndex(({ id }) => id === step.id);
  return place < 0 ? [...steps, step] : steps.with(place, step);
}

export function budgetLine({ capUsd, spentUsd }: TurnBudget): string {
  const cap = `$${capUsd.toFixed(2)}`;
  return spentUsd === undefined
    ? `Using the stronger model, up to ${cap}.`
    : `Used the stronger model: $${spentUsd.toFixed(2)} of the ${cap} limit.`;
}
