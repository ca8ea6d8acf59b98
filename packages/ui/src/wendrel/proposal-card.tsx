import type {
  WendrelCardField,
  WendrelDispatchEdit,
  WendrelProposal,
} from "@quillmere/schema/assistant.ts";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { DispatchSelector } from "../dispatch/dispatch-selector.tsx";
import { useNow } from "../format/time.tsx";
import { UiLink } from "../links/link.tsx";
import { useActions } from "./actions.ts";
import { decidedLine, type ProposalState, ranFields, startedSession } from "./proposal.ts";
import styles from "./proposal-card.module.css";
import type { ProposalDecision } from "./recorded-conversation.ts";
import { RefLink } from "./ref-anchor.tsx";
import { RefMark } from "./ref-mark.tsx";
import { RunFollow } from "./run-follow.tsx";
import { type DispatchCard, useDispatchCard } from "./use-dispatch-card.ts";

type NameOf = (principalId: string) => string | undefined;

export interface ProposalCardProps {
  proposal: WendrelProposal;
  state: ProposalState;
  nameOf?: NameOf;
  onApply: (edits?: WendrelDispatchEdit) => void;
  onDecline: () => void;
}

/** What an Apply would do, and what became of it. */
export function ProposalCard(props: ProposalCardProps) {
  const { proposal, state, nameOf } = props;
  const { card, proposalId } = proposal;
  const { openExternal } = useActions();
  const decision = state.state === "decided" ? state.decision : undefined;
  const run = useDispatchCard(proposalId, card, decision !== undefined);
  const { selecting } = run;
  const started = decision && startedSession(proposal, decision);
  const fields = decision?.dispatch ? ranFields(card, decision.dispatch) : card.fields;
  return (
    <section className={styles.card} aria-label={card.title}>
      <header>
        <h2 data-declined={decision?.outcome === "declined" || undefined}>{card.title}</h2>
        <StateWord decision={decision} isBlocked={run.blocked !== undefined} />
      </header>
      {selecting && card.dispatch && (
        <DispatchSelector dispatch={card.dispatch} onOpenExternal={openExternal} {...selecting} />
      )}
      <Fields fields={selecting ? fields.filter(({ ref }) => ref) : fields} />
      {card.body && !selecting && (
        <Body
          key={String(decision === undefined)}
          label={card.body.label}
          text={decision?.prompt ?? card.body.text}
          startsOpen={decision === undefined}
        />
      )}
      {started && <RunFollow key={started.sessionId} {...started} />}
      {state.state === "failed" && (
        <p role="alert" className={styles.error}>
          {card.dispatch && <b>Could not start it. </b>}
          {state.message}
        </p>
      )}
      {decision ? (
        <Decided decision={decision} nameOf={nameOf} />
      ) : (
        <Buttons {...props} run={run} />
      )}
    </section>
  );
}

function StateWord({ decision, isBlocked }: { decision?: ProposalDecision; isBlocked: boolean }) {
  if (decision?.outcome === "applied") {
    return (
      <span className={styles.state} data-tone="done">
        Applied
      </span>
    );
  }
  const word = isBlocked ? "Needs a choice" : "Proposed";
  return <span className={styles.state}>{decision ? "Declined" : word}</span>;
}

function Fields({ fields }: { fields: readonly WendrelCardField[] }) {
  if (fields.length === 0) return null;
  return (
    <dl className={styles.fields}>
      {fields.map(({ label, value, ref }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd data-wraps={label === "Plan review" || undefined}>
            {ref ? <RefLink of={ref} label={value} /> : value}
          </dd>
        </div>
      ))}
    </dl>
  );
}

interface BodyProps {
  label: string;
  text: string;
  startsOpen: boolean;
}

function Body({ label, text, startsOpen }: BodyProps) {
  const [isOpen, setOpen] = useState(startsOpen);
  return (
    <details
      className={styles.body}
      open={isOpen}
      onToggle={(event) => setOpen(event.currentTarget.open)}
    >
      <summary>{label}</summary>
      <pre>{text}</pre>
    </details>
  );
}

function Decided({ decision, nameOf }: { decision: ProposalDecision; nameOf?: NameOf }) {
  const now = useNow();
  const made = decision.created.filter(({ kind }) => kind !== "session");
  return (
    <footer>
      {made.map((object) => (
        <UiLink key={object.id} href={object.href} className={styles.made}>
          <RefMark of={object} />
          Open {object.kind === "issue" ? object.id : object.label}
        </UiLink>
      ))}
      <span className={styles.line}>{decidedLine(decision, nameOf, now)}</span>
    </footer>
  );
}

function Buttons({ state, onApply, onDecline, run }: ProposalCardProps & { run: DispatchCard }) {
  const { state: step } = state;
  const isBusy = step === "applying" || step === "declining";
  const again = step === "failed" ? "Try again" : "Apply";
  return (
    <footer>
      <span className={styles.note} data-blocked={run.blocked ? "" : undefined}>
        {run.blocked ?? "Nothing happens until you apply it."}
      </span>
      <SecondaryButton disabled={isBusy} onClick={onDecline}>
        {step === "declining" ? "Declining…" : "Decline"}
      </SecondaryButton>
      <PrimaryButton
        disabled={isBusy || run.blocked !== undefined}
        onClick={() => onApply(run.edits)}
      >
        {step === "applying" ? "Applying…" : again}
      </PrimaryButton>
    </footer>
  );
}
