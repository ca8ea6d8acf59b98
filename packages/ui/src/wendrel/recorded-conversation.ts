import type {
  WendrelDispatch,
  WendrelProposal,
  WendrelRef,
  WendrelStep,
} from "@quillmere/schema/assistant.ts";
import type { RecordedMessage } from "@quillmere/schema/procedures/wendrel.ts";
import type { StepStatus } from "./step-words.ts";

/** One read of a turn. */
export interface ReplyStep {
  /** The call's id. */
  id: string;
  status: StepStatus;
  step: WendrelStep;
}

/** What became of a proposal. */
export interface ProposalDecision {
  outcome: "applied" | "declined";
  /** The principal id of whoever decided; undefined for a decision made in this window. */
  by?: string;
  /** ISO 8601. */
  at: string;
  /** What the Apply made. */
  created: readonly WendrelRef[];
  /** A run's choices as they were at Apply. */
  dispatch?: WendrelDispatch;
  /** What the agent was told, where the person changed it. */
  prompt?: string;
  /** What an Apply in this window gave back. */
  output?: unknown;
}

interface RecordedTurn {
  question: string;
  text: string;
  steps: readonly ReplyStep[];
  refs: readonly WendrelRef[];
  proposals: readonly WendrelProposal[];
}

export interface RecordedConversation {
  turns: readonly RecordedTurn[];
  /** By proposal id. */
  decisions: ReadonlyMap<string, ProposalDecision>;
}

/** An Apply as it was recorded before decisions had records. */
const OLD_APPLY = /^apply:(proposal_[0-9A-Z]{26})$/;

/** A past conversation out of its messages, in their order. Nothing is read out of the prose. */
export function conversationFrom(messages: readonly RecordedMessage[]): RecordedConversation {
  const turns: RecordedTurn[] = [];
  const decisions = new Map<string, ProposalDecision>();
  for (const message of messages) {
    const decided = decisionOf(message);
    if (decided) {
      decisions.set(...decided);
      continue;
    }
    const { text = "", role } = message.payload;
    if (role !== "assistant") {
      turns.push({ question: text, text: "", steps: [], refs: [], proposals: [] });
      continue;
    }
    const last = turns.at(-1);
    const isWaiting = last !== undefined && last.text === "" && last.proposals.length === 0;
    const question = isWaiting ? last.question : "";
    turns.splice(isWaiting ? -1 : turns.length, 1, { question, ...answerOf(message) });
  }
  return { turns, decisions };
}

function decisionOf({
  payload,
  actorPrincipalId: by,
  occurredAt: at,
}: RecordedMessage): [proposalId: string, ProposalDecision] | undefined {
  const decision = payload.wendrel?.decision;
  if (decision) {
    const { proposalId, created = [], ...rest } = decision;
    return [proposalId, { ...rest, by, at, created }];
  }
  const applied = OLD_APPLY.exec(payload.messageId)?.[1];
  return applied ? [applied, { outcome: "applied", by, at, created: [] }] : undefined;
}

function answerOf({ payload }: RecordedMessage): Omit<RecordedTurn, "question"> {
  const { steps = [], refs = [], proposals = [] } = payload.wendrel ?? {};
  return {
    text: payload.text ?? "",
    steps: steps.map(({ toolUseId, status, step }) => ({ id: toolUseId, status, step })),
    refs,
    proposals: proposals.map((proposal) => ({ ...proposal, input: {} })),
  };
}
