import { useState } from "react";
import { PrimaryButton, QuietButton } from "../controls/button.tsx";
import { outcomeOf } from "../errors/outcome.ts";
import { computerWord } from "../format/computer-word.ts";
import { WorkMark } from "../marks/step-mark.tsx";
import { ProblemBox } from "../screen/problem-box.tsx";
import type { FirstRunInputs } from "./inputs.ts";
import styles from "./setup-frame.module.css";
import { SetupButtons, SetupFrame, SetupNote, SetupRow, SetupRows } from "./setup-frame.tsx";
import { DONE, milestones, setupProgress } from "./setup-progress.ts";
import { useAttempts } from "./use-attempts.ts";

export interface LocalSetUpProps
  extends Pick<
    FirstRunInputs,
    "backend" | "localAvailable" | "machineBackend" | "platform" | "onSetUpLocal"
  > {
  onBack: () => void;
}

/** Makes Local work on this computer. The window then shows Local, which leads on. */
export function LocalSetUp(props: LocalSetUpProps) {
  const { reached, problem, tryAgain } = useSetUp(props);
  const computer = computerWord(props.platform);
  return (
    <SetupFrame
      step="local-setup"
      title={`Setting up on this ${computer}`}
      lead="This takes a few seconds."
    >
      <SetupRows>
        {milestones(computer, reached).map(({ words, detail }, at) => {
          const waits = at > reached;
          const working = problem === undefined ? "busy" : "failed";
          const state = at < reached ? "done" : working;
          return (
            <SetupRow
              key={words}
              title={words}
              mark={<WorkMark state={waits ? undefined : state} />}
            >
              {detail && <span className={styles.quiet}>{detail}</span>}
            </SetupRow>
          );
        })}
      </SetupRows>
      {problem === undefined ? (
        <SetupNote>
          This lets your terminal find quillmere, and starts Quillmere when you log in.
        </SetupNote>
      ) : (
        <>
          <div className={styles.problem}>
            <ProblemBox title={`Quillmere could not finish setting up on this ${computer}.`}>
              {problem} Trying again is safe.
            </ProblemBox>
          </div>
          <SetupButtons>
            <PrimaryButton size="setup" onClick={tryAgain}>
              Try again
            </PrimaryButton>
            <QuietButton size="setup" onClick={props.onBack}>
              Go back
            </QuietButton>
          </SetupButtons>
        </>
      )}
    </SetupFrame>
  );
}

/** Who comes back while one runs joins it. */
function useSetUp({ backend, localAvailable, machineBackend, onSetUpLocal }: LocalSetUpProps) {
  const isSetUp = backend === "local" && localAvailable;
  const [reached, setReached] = useState(isSetUp ? DONE : 0);
  const [problem, setProblem] = useState<string>();
  const setUpAgain = useAttempts(async (isCurrent) => {
    if (isSetUp) return;
    const hear = (line: string) =>
      isCurrent() && setReached((before) => Math.max(before, setupProgress(line)));
    const move = machineBackend === "hosted";
    const result = await outcomeOf(() => onSetUpLocal(hear, { move }), "Setup did not finish.");
    if (!result.ok && isCurrent()) setProblem(result.message);
  });
  const tryAgain = () => {
    setProblem(undefined);
    setReached(0);
    setUpAgain();
  };
  return { reached, problem, tryAgain };
}
