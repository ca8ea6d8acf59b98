import type { ReactNode } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { isComposing } from "../keyboard/typing.ts";
import styles from "./form.module.css";
import type { useForm } from "./use-form.ts";

export interface FormFrameProps {
  form: Pick<ReturnType<typeof useForm>, "isBusy" | "error" | "submit" | "forget">;
  submitLabel: string;
  onCancel: () => void;
  children: ReactNode;
}

/** A form in place: Return in a field sends it, Escape leaves it. */
export function FormFrame({ form, submitLabel, onCancel, children }: FormFrameProps) {
  const { isBusy, error } = form;
  const cancel = () => {
    if (isBusy) return;
    form.forget();
    onCancel();
  };
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault();
        void form.submit();
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || isComposing(event)) return;
        event.stopPropagation();
        event.preventDefault();
        cancel();
      }}
    >
      {children}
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
