import { Check, ChevronRight, Circle, CircleSmall, ListChecks } from "lucide-react";
import { useState } from "react";
import { PlainButton } from "../../controls/plain-button.tsx";
import { Spoken } from "../../controls/spoken.tsx";
import type { PlanStep } from "../fold/plans-and-questions.ts";
import styles from "./plan-steps.module.css";

const STATUS_WORD: Record<PlanStep["status"], string> = {
  completed: "done",
  in_progress: "in progress",
  pending: "to do",
};

const MARK = { completed: Check, in_progress: CircleSmall, pending: Circle };

export interface PlanStepsProps {
  steps: readonly PlanStep[];
  explanation?: string;
  /** A newer plan stands below: this one is folded. */
  superseded?: boolean;
}

/** The task list that an agent keeps. */
export function PlanSteps({ steps, explanation, superseded }: PlanStepsProps) {
  const [isOpened, setOpened] = useState(false);
  if (superseded && !isOpened) {
    return (
      <PlainButton className={styles.folded} aria-expanded={false} onClick={() => setOpened(true)}>
        <ListChecks size={14} />
        Updated the plan
        <ChevronRight size={14} />
      </PlainButton>
    );
  }
  const done = steps.filter(({ status }) => status === "completed").length;
  return (
    <div className={styles.plan}>
      <h2 className={styles.heading}>
        Plan, {done} of {steps.length} done
      </h2>
      {explanation && <p className={styles.explanation}>{explanation}</p>}
      <ul>
        {steps.map(({ text, status }, place) => {
          const Mark = MARK[status];
          return (
            <li key={place} className={styles.step} data-status={status}>
              <Mark size={14} aria-hidden />
              <span>
                {text}
                <Spoken>, {STATUS_WORD[status]}</Spoken>
              </span>
            </li>
          );
        })}
      </ul>
    </div>
  );
}
