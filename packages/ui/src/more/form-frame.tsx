import { type FormEvent, type ReactNode, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { isComposing } from "../keyboard/typing.ts";
import styles from "./form.module.css";

export interface FormFrameProps {
  submitLabel: string;
  /** Answers why it was refused; the form stays as it is then. */
  onSubmit: () => Promise<string | null>;
  onCancel: () => void;
  /** What was filled in has been taken, or given up. */
  forget: () => void;
  /** The fields. While the form is on its way they take no letters: it would go with them. */
  children: (isBusy: boolean) => ReactNode;
}

/** A form in place: Return in a field sends it, Escape leaves it. */
export function FormFrame(props: FormFrameProps) {
  const { submitLabel, onSubmit, onCancel, forget, children } = props;
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy) return;
    setError(null);
    setBusy(true);
    const refusal = await onSubmit();
    setBusy(false);
    setError(refusal);
    if (refusal === null) forget();
  };
  const cancel = () => {
    if (isBusy) return;
    forget();
    onCancel();
  };

  return (
    <form
      className={styles.form}
      onSubmit={submit}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || isComposing(event)) return;
        event.stopPropagation();
        event.preventDefault();
        cancel();
      }}
    >
      {children(isBusy)}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <footer className={styles.foot}>
        <SecondaryButton disabled={isBusy} onClick={cancel}>
          Cancel
        </SecondaryButton>
        <PrimaryButton type="submit" disabled={isBusy}>
          {submitLabel}
        </PrimaryButton>
      </footer>
    </form>
  );
}
