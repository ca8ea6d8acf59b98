import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { CornerCard } from "@quillmere/ui/dialogs/corner-card.tsx";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useEffect, useState } from "react";
import { quietly } from "../lib/quietly.ts";
import { useBridge } from "../shell/shell-context.ts";
import styles from "./move-back-prompt.module.css";

/** Whether this window has said it: its frame starts over with each workspace. */
let wasSaid = false;

/** Asks once, after a sign-in on a computer that records to Local, whether to record to the cloud again. */
export function MoveBackPrompt() {
  const { shell } = useBridge();
  const [isMoving, setMoving] = useState(false);
  const [problem, setProblem] = useState<string>();
  const [isNews] = useState(!wasSaid);
  useEffect(() => {
    wasSaid = true;
  }, []);
  const moveBack = async () => {
    setMoving(true);
    setProblem(undefined);
    try {
      const result = await shell.moveMachineToHosted();
      if (!result.ok) setProblem(result.message);
    } catch (failure) {
      setProblem(ipcSentence(failure, "Moving back did not finish."));
    }
    setMoving(false);
  };
  return (
    <CornerCard label="Move this Mac back to hosted" testId="move-back">
      <div role={isNews ? "status" : undefined}>
        <p className={styles.title}>You are signed in, and this Mac records to Local.</p>
        <p className={styles.text}>
          Move it back to your hosted workspace? Hosted catches up on what it missed, and your Local
          store stays on this Mac.
        </p>
      </div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <div className={styles.buttons}>
        <SecondaryButton disabled={isMoving} onClick={() => quietly(shell.declineMachineMove())}>
          Stay on Local
        </SecondaryButton>
        <PrimaryButton disabled={isMoving} onClick={moveBack}>
          {isMoving ? "Moving" : "Move back"}
        </PrimaryButton>
      </div>
    </CornerCard>
  );
}
