import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import styles from "./select.module.css";

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<"select">, "value" | "onChange"> {
  /** Its accessible name, where no label stands beside it. */
  label?: string;
  value: Value;
  options: readonly SelectOption<Value>[];
  onValueChange: (value: Value) => void;
  testId?: string;
}

/** One of a few fixed values, in a form. A long or searchable list is a chooser's. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, value, options, onValueChange, testId, className, ...rest } = props;
  return (
    <span className={`${styles.frame} ${className ?? ""}`}>
      <select
        className={styles.select}
        aria-label={label}
        data-testid={testId}
        value={value}
        onChange={({ target }) => {
          const chosen = options.find((option) => option.value === target.value);
          if (chosen) onValueChange(chosen.value);
        }}
        // Open choices have the focus. Escape closes them alone, and not the form around them.
        onKeyDown={(event) => {
          const isOpen = event.target !== event.currentTarget;
          if (isOpen && event.key === "Escape") event.stopPropagation();
        }}
        {...rest}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </select>
      <ChevronDown size={12} />
    </span>
  );
}
