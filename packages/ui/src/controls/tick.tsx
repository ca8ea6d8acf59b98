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

function Tick({ label, onChange, testId, ...rest }: TickProps & { type: "checkbox" | "radio" }) {
  return (
    <input
      className={styles.tick}
      aria-label={label}
      data-testid={testId}
      onChange={(event) => onChange?.(event.target.checked)}
      {...rest}
    />
  );
}
