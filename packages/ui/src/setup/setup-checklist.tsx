import {
  SETUP_GUIDE_LABEL,
  type SetupChecklistView,
  type SetupStep,
  setupSummaryLine,
} from "@quillmere/schema/setup-checklist.ts";
import { BookOpen } from "lucide-react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { Spoken } from "../controls/spoken.tsx";
import { StepMark } from "../marks/step-mark.tsx";
import { SettingsSectionBlock } from "../settings/settings-rows.tsx";
import styles from "./setup-checklist.module.css";

interface SetupAction {
  label: string;
  onClick: () => void;
}

export interface SetupChecklistProps {
  view: SetupChecklistView;
  /** How an open step is done; some are done by others. */
  actionFor: (step: SetupStep) => SetupAction | undefined;
  onOpenGuide: (url: string) => void;
  /** Left out for whoever may not end the setup. */
  onHide?: () => void;
  isBusy: boolean;
  error?: string;
}

/** What a team still needs. It ticks itself off. */
export function SetupChecklist(props: SetupChecklistProps) {
  const { view, actionFor, onOpenGuide, onHide, isBusy, error } = props;
  return (
    <SettingsSectionBlock title="Team setup" count={setupSummaryLine(view)}>
      <div className={styles.card}>
        <ol className={styles.steps}>
          {view.steps.map((step) => (
            <Step key={step.key} step={step} isBusy={isBusy} action={actionOf(step, actionFor)} />
          ))}
        </ol>
        {view.teamKey && <p className={styles.key}>Team key: {view.teamKey.line}</p>}
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
        <footer className={styles.foot}>
          <QuietButton onClick={() => onOpenGuide(view.guideUrl)}>
            <BookOpen size={14} />
            {SETUP_GUIDE_LABEL}
          </QuietButton>
          {onHide && (
            <QuietButton disabled={isBusy} onClick={onHide}>
              {view.complete ? "Done, hide this" : "Hide this checklist"}
            </QuietButton>
          )}
        </footer>
      </div>
    </SettingsSectionBlock>
  );
}

const actionOf = (step: SetupStep, actionFor: SetupChecklistProps["actionFor"]) =>
  step.state === "open" && !step.skipped ? actionFor(step) : undefined;

interface StepProps {
  step: SetupStep;
  isBusy: boolean;
  action: SetupAction | undefined;
}

function Step({ step, isBusy, action }: StepProps) {
  const { title, optional, state, skipped, detail } = step;
  return (
    <li data-state={state}>
      <StepMark state={skipped ? "unavailable" : state} />
      <div className={styles.words}>
        <p>
          {title}
          {optional && <span>, optional</span>}
        </p>
        <p className={styles.detail} title={detail}>
          <Spoken>{stateWord(step)}. </Spoken>
          {detail}
        </p>
      </div>
      {action && (
        <SecondaryButton size="small" disabled={isBusy} onClick={action.onClick}>
          {action.label}
        </SecondaryButton>
      )}
    </li>
  );
}

function stateWord({ state, skipped }: SetupStep): string {
  if (state === "done") return "Done";
  if (state === "unavailable") return "Not available yet";
  return skipped ? "Skipped" : "Not done yet";
}
