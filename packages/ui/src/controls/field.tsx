import { type ComponentProps, type ReactNode, useId } from "react";
import { isEnter } from "../keyboard/typing.ts";
import styles from "./field.module.css";

interface CommonProps {
  /** Its accessible name, where no label stands beside it. */
  label?: string;
  value: string;
  onValueChange: (value: string) => void;
  /** Why the value was refused; stands below the field. */
  error?: string | null;
  testId?: string;
}

export interface TextFieldProps
  extends CommonProps,
    Omit<ComponentProps<"input">, "value" | "onChange"> {
  icon?: ReactNode;
  /** Enter alone, and never the one that ends a composition of an input method. */
  onEnter?: () => void;
}

/** A field for one line. */
export function TextField(props: TextFieldProps) {
  const { icon, onEnter, onKeyDown, label, value, onValueChange, ...others } = props;
  const { error, testId, className, ...rest } = others;
  const errorId = useId();
  return (
    <div className={className}>
      <label className={styles.field} data-invalid={error ? "" : undefined}>
        {icon}
        <input
          type="text"
          className={styles.input}
          aria-label={label}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          data-testid={testId}
          spellCheck={false}
          autoComplete="off"
          value={value}
          onChange={(event) => onValueChange(event.target.value)}
          onKeyDown={(event) => {
            onKeyDown?.(event);
            if (!onEnter || event.defaultPrevented || event.shiftKey || !isEnter(event)) return;
            event.preventDefault();
            onEnter();
          }}
          {...rest}
        />
      </label>
      <FieldError id={errorId} error={error} />
    </div>
  );
}

export interface TextAreaProps
  extends CommonProps,
    Omit<ComponentProps<"textarea">, "value" | "onChange"> {
  /** For prompts, templates and code: even letters, and an edge to pull. */
  mono?: boolean;
}

/** A field that grows with its lines. */
export function TextArea(props: TextAreaProps) {
  const { label, value, onValueChange, error, testId, className, mono, ...rest } = props;
  const errorId = useId();
  return (
    <div className={className}>
      <div className={styles.area} data-invalid={error ? "" : undefined}>
        <textarea
          className={styles.text}
          data-mono={mono || undefined}
          spellCheck={!mono}
          aria-label={label}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          data-testid={testId}
          value={value}
          onChange={(event) => onValueChange(event.target.value)}
          {...rest}
        />
      </div>
      <FieldError id={errorId} error={error} />
    </div>
  );
}

function FieldError({ id, error }: { id: string; error?: string | null }) {
  return error ? (
    <p id={id} role="alert" className={styles.error}>
      {error}
    </p>
  ) : null;
}
