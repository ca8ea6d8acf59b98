import type { EnablePlan, EnableProgress } from "@quillmere/schema/bridge/repositories.ts";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { ipcSentence } from "../errors/sentence.ts";
import { WorkMark, type WorkMarkProps } from "../marks/step-mark.tsx";
import { ProblemBox } from "../screen/problem-box.tsx";
import type { EnableAnswer, FirstRunOutcome, PickedRepository, RepositorySetup } from "./inputs.ts";
import { usable } from "./repository-lines.ts";
import styles from "./setup-frame.module.css";
import { SetupButtons, SetupFrame, SetupNote, SetupRow, SetupRows } from "./setup-frame.tsx";
import { turnedOnSummary, turningOnLine } from "./turning-on-words.ts";
import { useAttempts } from "./use-attempts.ts";

export interface TurningOnProps {
  repositories: RepositorySetup;
  picked: readonly PickedRepository[];
  plan: EnablePlan;
  finishLabel: string;
  onFinish: (outcome: FirstRunOutcome) => void;
}

const MARKS: Record<EnableProgress["phase"], WorkMarkProps["state"]> = {
  enabling: "busy",
  importing: "busy",
  enabled: "done",
  imported: "done",
  failed: "failed",
};

const isOn = (progress?: EnableProgress) =>
  progress?.phase === "enabled" || progress?.phase === "imported";

/** Turns saving on, and tells of each repository how far it is. */
export function TurningOn(props: TurningOnProps) {
  const { picked, plan, finishLabel, onFinish } = props;
  const { progress, imported, answer, tryAgain } = useTurningOn(props);
  const repositories = usable(picked);
  const failed = answer?.ok === false ? answer : undefined;
  const summary = answer?.ok && turnedOnSummary(plan, [...progress.values()]);
  const finish = (those: readonly PickedRepository[]) =>
    onFinish({ repositories: those.map(({ name }) => name), imported });
  const culprit = repositories.find(({ path }) => path === failed?.failed);
  return (
    <SetupFrame step="turning-on" title={answer?.ok ? "Saving is on" : "Turning on saving"}>
      {repositories.length > 0 && (
        <SetupRows>
          {repositories.map(({ path, name }) => {
            const reached = progress.get(path);
            return (
              <SetupRow
                key={path}
                title={name}
                line={turningOnLine(reached)}
                mark={<WorkMark state={reached && MARKS[reached.phase]} />}
              />
            );
          })}
        </SetupRows>
      )}
      {failed && (
        <>
          <div className={styles.problem}>
            <ProblemBox
              title={
                culprit
                  ? `${culprit.name} could not be turned on.`
                  : "Saving could not be turned on."
              }
            >
              {withoutName(failed.message)}
            </ProblemBox>
          </div>
          <SetupButtons>
            <PrimaryButton size="setup" onClick={tryAgain}>
              Try again
            </PrimaryButton>
            {failed.failed && (
              <SecondaryButton
                size="setup"
                onClick={() => finish(repositories.filter(({ path }) => isOn(progress.get(path))))}
              >
                Skip this one
              </SecondaryButton>
            )}
          </SetupButtons>
        </>
      )}
      {answer?.ok && (
        <>
          {summary && <SetupNote>{summary}</SetupNote>}
          <SetupButtons>
            <PrimaryButton size="setup" onClick={() => finish(repositories)}>
              {finishLabel}
            </PrimaryButton>
          </SetupButtons>
        </>
      )}
    </SetupFrame>
  );
}

/** The background process puts the folder's name before its sentence. */
const withoutName = (message: string): string => message.replace(/^[^:]+: /, "");

/** Each attempt sends the repositories that are not on yet. */
function useTurningOn({ repositories, picked, plan }: TurningOnProps) {
  const [answer, setAnswer] = useState<EnableAnswer>();
  const [imported, setImported] = useState(0);
  const [progress, setProgress] = useState<ReadonlyMap<string, EnableProgress>>(new Map());
  const take = (report: EnableProgress) => {
    setImported((sum) => sum + (report.imported ?? 0));
    setProgress((before) => new Map(before).set(report.path, report));
  };
  const sendAgain = useAttempts(async (isCurrent) => {
    const rest = plan.repositories.filter(({ path }) => !isOn(progress.get(path)));
    const hear = (report: EnableProgress) => isCurrent() && take(report);
    const sent = { ...plan, repositories: rest };
    const result = await repositories.enable(sent, () => {}, hear).catch(brokenOff);
    if (!isCurrent()) return;
    if (result.ok) setProgress((before) => allOn(before, picked));
    setAnswer(result);
  });
  const tryAgain = () => {
    setAnswer(undefined);
    sendAgain();
  };
  return { progress, imported, answer, tryAgain };
}

const brokenOff = (failure: unknown): EnableAnswer => ({
  ok: false,
  message: ipcSentence(failure, "Saving did not finish."),
});

/** Who came back to this step while it ran has missed the first reports. */
function allOn(
  progress: ReadonlyMap<string, EnableProgress>,
  picked: readonly PickedRepository[],
): ReadonlyMap<string, EnableProgress> {
  const missed = usable(picked).filter(({ path }) => !isOn(progress.get(path)));
  const reports = missed.map(({ path }) => [path, { path, phase: "enabled" }] as const);
  return new Map([...progress, ...reports]);
}
