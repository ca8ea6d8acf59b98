import type { ComponentProps } from "react";
import styles from "./tick.module.css";

export interface TickProps extends Omit<ComponentProps<"input">, "type" | "onChange"> {
  /** Its accessible name, where no label stands around it. */
  label?: string;
  onChange?: (checked: boolean) => void;
  testId?: string;
}

export const CheckBox = (props: TickProps) => <Tick type="checkbox" {...props} />;
export const RadioButton = (props: TickProps) => <Tick type="radio" {...props} />;

/** Like a button, it keeps the focus it has when it gets disabled. */
function Tick(props: TickProps & { type: "checkbox" | "radio" }) {
  const { label, onChange, testId, disabled, ...rest } = props;
  return (
    <input
      className={styles.tick}
      aria-label={label}
      data-testid={testId}
      {...rest}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? -1 : rest.tabIndex}
      onChange={({ target }) => !disabled && onChange?.(target.checked)}
    />
  );
}
