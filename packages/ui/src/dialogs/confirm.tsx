import { type ReactNode, useState } from "react";
import { DangerButton, SecondaryButton } from "../controls/button.tsx";
import { useIsShown } from "../screen/use-is-shown.ts";
import styles from "./confirm.module.css";
import { CloseButton } from "./dialog.tsx";
import { Modal } from "./modal.tsx";

export interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /** What goes and what stays. */
  body: ReactNode;
  confirmLabel: string;
  /** Answers why it was refused, or nothing when it is done. It never rejects. */
  onConfirm: () => Promise<string | null | undefined>;
  onClose: () => void;
}

/** Asks before something is destroyed. A refusal stays in the dialog, to be read and tried again. */
export function ConfirmDialog({ open, ...question }: ConfirmDialogProps) {
  return open ? <Question {...question} /> : null;
}

function Question(props: Omit<ConfirmDialogProps, "open">) {
  const { title, body, confirmLabel, onConfirm, onClose } = props;
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>();
  const isAsking = useIsShown();

  const confirm = async () => {
    setBusy(true);
    setError(null);
    const refusal = await onConfirm();
    if (!isAsking.current) return;
    setBusy(false);
    if (refusal) setError(refusal);
    else onClose();
  };

  return (
    <Modal label={title} width={440} place="centre" onClose={onClose}>
      <div className={styles.text}>
        <h2 className={styles.title}>{title}</h2>
        <div className={styles.body}>{body}</div>
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
      </div>
      <footer className={styles.foot}>
        <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
        <DangerButton disabled={isBusy} onClick={confirm}>
          {isBusy ? "Working…" : confirmLabel}
        </DangerButton>
      </footer>
      <CloseButton onClose={onClose} />
    </Modal>
  );
}
