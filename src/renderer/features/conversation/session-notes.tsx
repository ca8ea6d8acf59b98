import type { SessionDetail } from "@quillmere/schema/procedures/session-records.ts";
import { QuietButton } from "@quillmere/ui/controls/button.tsx";
import type { ConversationRun } from "@quillmere/ui/conversation/fold/run.ts";
import { runStoppedLine, sessionGoal } from "@quillmere/ui/session/session-goal.ts";
import type { ReactNode } from "react";
import styles from "./session-notes.module.css";

export interface SessionNotes {
  /** What the person has to mend before the conversation can be read on. */
  hurdle?: string;
  /** The run waits until the person allows it on this computer. */
  waitsForYes: boolean;
  onReview: () => void;
  session?: SessionDetail["session"];
  mode: ConversationRun["mode"];
  /** Its line has its place already. */
  isModeToCome: boolean;
  /** What the last line that invited somebody did. */
  invited?: string;
}

/** The lines under a session's name; nothing at all where there is nothing to say. */
export function sessionNotes(notes: SessionNotes): ReactNode {
  const { hurdle, waitsForYes, onReview, session, mode, isModeToCome, invited } = notes;
  const goal = session && sessionGoal({ ...session.attributes });
  const stopped = runStoppedLine(session?.run);
  if (!(hurdle || waitsForYes || goal || mode || isModeToCome || stopped || invited))
    return undefined;
  return (
    <>
      {hurdle && <Status tone="failed">{hurdle}</Status>}
      {waitsForYes && (
        <Status tone="note">
          This run waits for your approval on this machine.{" "}
          <QuietButton size="small" onClick={onReview}>
            Review it
          </QuietButton>
        </Status>
      )}
      {goal && <p>{goal}</p>}
      {mode && <p className={mode.fallback && styles.strong}>{mode.fallback ?? modeNote(mode)}</p>}
      {!mode && isModeToCome && <p>{"\u00a0"}</p>}
      {stopped && <Status tone="failed">{stopped}</Status>}
      {invited && <Status tone="note">{invited}</Status>}
    </>
  );
}

const Status = ({ tone, children }: { tone: "failed" | "note"; children: ReactNode }) => (
  <p role="status" className={styles[tone]}>
    {children}
  </p>
);

/** A mode that its harness does not describe has the same words twice. */
function modeNote({ label, line }: { label: string; line: string }): string {
  return `${[...new Set([`Mode: ${label}`, line])].join(". ")}.`;
}
