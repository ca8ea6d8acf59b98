import { harnessForAgent } from "@quillmere/session-runtime/harnesses.ts";
import { GitFork } from "lucide-react";
import { useId, useState } from "react";
import { PrimaryButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { Select } from "../controls/select.tsx";
import { useSend } from "../conversation/steering/use-send.ts";
import { Dialog } from "../dialogs/dialog.tsx";
import styles from "./fork-dialog.module.css";

export interface ForkAgent {
  id: string;
  label: string;
}

const OWN: ForkAgent = { id: "", label: "Quillmere" };

/**
 * Forks up to an event, or the whole session, into an agent when one is named. Done once the fork is
 * open; fails with the sentence to show.
 */
export type ForkSession = (atEventId?: string, agent?: string) => Promise<unknown>;

export interface ForkDialogProps {
  /** None: the whole session. */
  atEventId?: string;
  /** The stamp of the agent that goes on with the fork unless another one is named; none: our own. */
  agent?: string;
  /** The session ran outside Quillmere. */
  captured: boolean;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  fork: ForkSession;
  agents?: readonly ForkAgent[];
}

/** Asks how a session goes on in one of the person's own. */
export function ForkDialog(props: ForkDialogProps) {
  const { atEventId, agent, captured, open, onOpenChange, fork, agents = [] } = props;
  const [chosenId, setChosen] = useState(OWN.id);
  if (!open) return null;
  const chosen = agents.find(({ id }) => id === chosenId) ?? OWN;
  return (
    <OpenFork
      atEventId={atEventId}
      agent={agent}
      captured={captured}
      fork={fork}
      chosen={chosen}
      choices={agents.length > 0 ? [OWN, ...agents] : []}
      onChoose={setChosen}
      onClose={() => onOpenChange(false)}
    />
  );
}

interface OpenForkProps extends Pick<ForkDialogProps, "atEventId" | "agent" | "captured" | "fork"> {
  chosen: ForkAgent;
  choices: readonly ForkAgent[];
  onChoose: (id: string) => void;
  onClose: () => void;
}

function OpenFork(props: OpenForkProps) {
  const { atEventId, fork, chosen, choices, onChoose, onClose } = props;
  const { isBusy, error, send } = useSend();
  const choiceId = useId();
  const isOwn = chosen === OWN;
  const forkAndClose = async () => {
    await fork(atEventId, isOwn ? undefined : chosen.id);
    onClose();
  };
  return (
    <Dialog
      title={atEventId ? "Fork from this point" : "Fork this session"}
      width={480}
      place="centre"
      // Nothing takes back a fork that is on its way.
      onClose={() => !isBusy && onClose()}
      foot={
        <>
          <SecondaryButton disabled={isBusy} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            disabled={isBusy}
            onClick={() => send(forkAndClose, "Could not fork the session.")}
          >
            {isBusy ? "Forking" : isOwn ? "Fork" : `Fork into ${chosen.label}`}
          </PrimaryButton>
        </>
      }
    >
      <p>{forkWords(chosen, props)}</p>
      {choices.length > 0 && (
        <div className={styles.into}>
          <label htmlFor={choiceId}>Continue in</label>
          <Select
            id={choiceId}
            disabled={isBusy}
            value={chosen.id}
            options={choices.map(({ id, label }) => ({ value: id, label }))}
            onValueChange={onChoose}
          />
        </div>
      )}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </Dialog>
  );
}

function forkWords(
  { id, label }: ForkAgent,
  { atEventId, agent, captured }: OpenForkProps,
): string {
  const span = atEventId ? "up to the chosen point" : "so far";
  if (id === OWN.id) {
    const next = harnessForAgent(agent)?.label ?? OWN.label;
    const others = captured && next === OWN.label ? ", not the original tool's" : "";
    return `The fork becomes a new session you can run and steer, with the conversation ${span} replayed in. Context is reconstructed from the transcript: the continuation uses ${next}’s system prompt and tools${others}. Good for taking the thread forward, not a byte-exact resume.`;
  }
  return `The fork starts in ${label}’s own CLI on this computer, on your own ${label} login. It begins with context rebuilt from the transcript ${span}: the task, the decisions, the files touched and the latest plan. That is reconstructed, not a byte-exact resume. The original session is unchanged.`;
}

export interface ForkSessionButtonProps {
  onOpen: () => void;
  /** "ghost" for a header of one row, "outline" for a page's. */
  variant?: "ghost" | "outline";
  className?: string;
}

export function ForkSessionButton({
  onOpen,
  variant = "ghost",
  className,
}: ForkSessionButtonProps) {
  const Button = variant === "outline" ? SecondaryButton : QuietButton;
  return (
    <Button title="Fork this session" className={className} onClick={onOpen}>
      <GitFork size={14} aria-hidden />
      Fork
    </Button>
  );
}
