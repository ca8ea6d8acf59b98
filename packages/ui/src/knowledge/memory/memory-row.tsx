import type {
  MemoryMoment,
  MemoryReviewRow,
  MomentEntry,
  OneMemory,
} from "@quillmere/schema/procedures/memory.ts";
import { ChevronDown, ChevronRight } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useKeptText } from "../../composer/use-kept-text.ts";
import { PrimaryButton, SecondaryButton } from "../../controls/button.tsx";
import { TextArea } from "../../controls/field.tsx";
import { PlainButton } from "../../controls/plain-button.tsx";
import { ConfirmDialog } from "../../dialogs/confirm.tsx";
import { ipcSentence } from "../../errors/sentence.ts";
import { RelativeTime } from "../../format/time.tsx";
import { MetaLine } from "../../screen/meta-line.tsx";
import { useAct } from "../use-act.ts";
import styles from "./memory-review.module.css";

/** What can be done with a memory. Each rejects with a sentence for the person when it is refused. */
export interface MemoryReviewActions {
  moment: (memory: OneMemory) => Promise<MemoryMoment>;
  forget: (memory: MemoryReviewRow) => Promise<unknown>;
  edit: (memory: MemoryReviewRow, statement: string) => Promise<unknown>;
  markShareable: (memory: OneMemory, shareable: boolean) => Promise<unknown>;
}

export interface MemoryRowProps {
  memory: MemoryReviewRow;
  isOpen: boolean;
  onToggle: () => void;
  actions: MemoryReviewActions;
  onChanged: () => void;
}

/** One memory. Open, it shows the moment that it comes from and what its person can do about it. */
export function MemoryRow(props: MemoryRowProps) {
  const { memory, isOpen, onToggle } = props;
  const { statement, type, session, at, mine, by, shareable } = memory;
  const moment = useMoment(props);
  const correction = useKeptText(`memory:${memory.id}`, statement);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <article className={styles.memory}>
      <PlainButton className={styles.head} aria-expanded={isOpen} onClick={onToggle}>
        <Chevron size={14} aria-hidden />
        <span>{statement}</span>
        <MetaLine>
          {type && <span>{type}</span>}
          {session?.title && <span className={styles.session}>{session.title}</span>}
          <RelativeTime iso={at} />
          {!mine && by && <span>{by}</span>}
        </MetaLine>
        {shareable && <span className={styles.shareable}>Shareable</span>}
      </PlainButton>
      {isOpen && (
        <div className={styles.opened}>
          <Moment {...moment} />
          {mine && <OwnMemory {...props} correction={correction} />}
        </div>
      )}
    </article>
  );
}

interface MomentRead {
  moment?: MemoryMoment;
  failed: boolean;
}

/** Read when the row opens first, and anew while it could not be read. */
function useMoment({ memory, isOpen, actions }: MemoryRowProps): MomentRead {
  const [read, setRead] = useState<MomentRead>({ failed: false });
  const start = useEffectEvent(async (signal: AbortSignal) => {
    if (read.moment) return;
    setRead({ failed: false });
    const moment = await actions.moment(memory).catch(() => undefined);
    if (!signal.aborted) setRead({ moment, failed: !moment });
  });
  useEffect(() => {
    if (!isOpen) return;
    const closing = new AbortController();
    void start(closing.signal);
    return () => closing.abort();
  }, [isOpen]);
  return read;
}

function Moment({ moment, failed }: MomentRead) {
  return (
    <div className={styles.moment}>
      {failed && <p>The moment it cites could not be read.</p>}
      {!failed && !moment && <p>Reading the moment it cites.</p>}
      {moment?.before.map((entry) => (
        <Said key={entry.eventId} entry={entry} isFaint />
      ))}
      {moment?.cited.map((entry) => (
        <Said key={entry.eventId} entry={entry} />
      ))}
      {moment?.cited.length === 0 && <p>What it cites is no longer yours to see.</p>}
    </div>
  );
}

function Said({ entry, isFaint }: { entry: MomentEntry; isFaint?: boolean }) {
  const { who, sessionTitle, at, text } = entry;
  return (
    <blockquote data-faint={isFaint}>
      <small>
        {who}
        {sessionTitle && `, ${sessionTitle}`} · <RelativeTime iso={at} />
      </small>
      <p>{text}</p>
    </blockquote>
  );
}

interface OwnMemoryProps extends MemoryRowProps {
  correction: ReturnType<typeof useKeptText>;
}

function OwnMemory({ memory, actions, onChanged, correction }: OwnMemoryProps) {
  const { kind, shareable } = memory;
  const [isForgetting, setForgetting] = useState(false);
  const mark = useAct("Could not change the mark.");
  const edit = useAct("Could not change it.");
  const isBusy = mark.isBusy || edit.isBusy;
  const error = edit.error ?? mark.error;

  const run = async (act: typeof mark, write: () => Promise<unknown>) => {
    const other = act === mark ? edit : mark;
    other.clear();
    const isDone = await act.run(write);
    if (isDone) onChanged();
    return isDone;
  };
  const save = async () => {
    const corrected = correction.text?.trim();
    const isCorrected = corrected && correction.isChanged;
    if (!isCorrected || (await run(edit, () => actions.edit(memory, corrected)))) {
      correction.close();
    }
  };
  const forget = async () => {
    try {
      await actions.forget(memory);
      onChanged();
      return undefined;
    } catch (refusal) {
      return ipcSentence(refusal, "Could not forget it.");
    }
  };
  return (
    <>
      {correction.text === undefined ? (
        <p className={styles.actions}>
          {kind === "remembered" && (
            <SecondaryButton ref={correction.opener} size="small" onClick={correction.open}>
              Edit
            </SecondaryButton>
          )}
          <SecondaryButton
            size="small"
            disabled={isBusy}
            onClick={() => void run(mark, () => actions.markShareable(memory, !shareable))}
          >
            {shareable ? "Take back the shareable mark" : "Mark shareable"}
          </SecondaryButton>
          {kind === "remembered" && (
            <SecondaryButton size="small" onClick={() => setForgetting(true)}>
              Forget
            </SecondaryButton>
          )}
        </p>
      ) : (
        <form
          className={styles.edit}
          onSubmit={(event) => {
            event.preventDefault();
            if (!isBusy) void save();
          }}
        >
          <TextArea
            autoFocus
            label="The corrected statement"
            rows={2}
            readOnly={edit.isBusy}
            value={correction.text}
            onValueChange={correction.write}
          />
          <p className={styles.actions}>
            <PrimaryButton type="submit" size="small" disabled={isBusy}>
              Save the correction
            </PrimaryButton>
            <SecondaryButton size="small" onClick={correction.close}>
              Cancel
            </SecondaryButton>
          </p>
        </form>
      )}
      <p className={styles.quiet}>Marking shareable records your intent. Nothing is sent.</p>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <ConfirmDialog
        open={isForgetting}
        title="Forget this?"
        body="Recall stops returning it. The moment it came from stays in the log."
        confirmLabel="Forget"
        onConfirm={forget}
        onClose={() => setForgetting(false)}
      />
    </>
  );
}
