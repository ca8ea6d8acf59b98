import {
  appliedDispatch,
  type WendrelDispatchEdit,
  type WendrelProposal,
} from "@quillmere/schema/assistant.ts";
import { useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { settled, useActions } from "./actions.ts";
import { isOpen, madeBy, type ProposalState } from "./proposal.ts";
import styles from "./proposal-card.module.css";
import { ProposalCard } from "./proposal-card.tsx";
import type { ProposalDecision } from "./recorded-conversation.ts";

export interface ProposalsProps {
  proposals: readonly WendrelProposal[];
  threadId: string;
  /** By proposal id. */
  decisions: ReadonlyMap<string, ProposalDecision>;
  onDecided: (proposalId: string, decision: ProposalDecision) => void;
  nameOf?: (principalId: string) => string | undefined;
  clock?: () => number;
}

const IDLE: ProposalState = { state: "idle" };

/** The changes that an answer suggests. Each waits for its person. */
export function Proposals(props: ProposalsProps) {
  const { proposals, threadId, decisions, onDecided, nameOf, clock = Date.now } = props;
  const { apply, decline } = useActions();
  const [states, setStates] = useState<ReadonlyMap<string, ProposalState>>(new Map());
  const stateOf = ({ proposalId }: WendrelProposal): ProposalState => {
    const decision = decisions.get(proposalId);
    return decision ? { state: "decided", decision } : (states.get(proposalId) ?? IDLE);
  };
  const set = ({ proposalId }: WendrelProposal, state: ProposalState) =>
    setStates((before) => new Map(before).set(proposalId, state));

  const onApply = async (proposal: WendrelProposal, edits?: WendrelDispatchEdit) => {
    if (!isOpen(stateOf(proposal))) return;
    const { proposalId, card } = proposal;
    set(proposal, { state: "applying" });
    const result = await settled(
      edits ? apply(threadId, proposalId, edits) : apply(threadId, proposalId),
    );
    if (!result.ok) return set(proposal, { state: "failed", message: result.message });
    onDecided(proposalId, {
      outcome: "applied",
      at: new Date(clock()).toISOString(),
      created: madeBy(result.output),
      output: result.output,
      dispatch: card.dispatch && appliedDispatch(card.dispatch, edits),
      prompt: edits?.prompt,
    });
  };
  const onDecline = async (proposal: WendrelProposal) => {
    if (!isOpen(stateOf(proposal))) return;
    set(proposal, { state: "declining" });
    const result = await settled(decline(threadId, proposal.proposalId));
    if (!result.ok) return set(proposal, { state: "failed", message: result.message });
    const at = new Date(clock()).toISOString();
    onDecided(proposal.proposalId, { outcome: "declined", at, created: [] });
  };

  const open = proposals.filter((proposal) => isOpen(stateOf(proposal)));
  const areAllPlain = open.every(({ card }) => !card.dispatch);
  return (
    <>
      {proposals.map((proposal) => (
        <ProposalCard
          key={proposal.proposalId}
          proposal={proposal}
          state={stateOf(proposal)}
          nameOf={nameOf}
          onApply={(edits) => void onApply(proposal, edits)}
          onDecline={() => void onDecline(proposal)}
        />
      ))}
      {open.length > 1 && areAllPlain && (
        <div className={styles.all}>
          <SecondaryButton onClick={() => open.forEach((proposal) => void onApply(proposal))}>
            Apply all {open.length}
          </SecondaryButton>
        </div>
      )}
    </>
  );
}
