import { RadioGroup } from "radix-ui";
import type { ReactNode } from "react";
import styles from "./segmented.module.css";

export interface SegmentedOption<Value extends string> {
  value: Value;
  label: ReactNode;
  /** Follows the label, also when it is 0. */
  count?: number | string;
  /** Its tooltip, also while it cannot be chosen. */
  title?: string;
  disabled?: boolean;
  testId?: string;
}

export interface SegmentedProps<Value extends string> {
  /** Names the group for assistive technology. */
  label: string;
  value: Value;
  options: readonly SegmentedOption<Value>[];
  onChange: (value: Value) => void;
  className?: string;
  testId?: string;
}

/** A row of options of which one is chosen. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  const { label, value, options, onChange, className = "", testId } = props;
  return (
    <RadioGroup.Root
      aria-label={label}
      className={`${styles.track} ${className}`}
      data-testid={testId}
      value={value}
      onValueChange={(chosen) => {
        const option = options.find((one) => one.value === chosen);
        if (option) onChange(option.value);
      }}
    >
      {options.map((option) => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          className={styles.option}
          title={option.title}
          disabled={option.disabled}
          data-testid={option.testId}
        >
          {option.label}
          {option.count !== undefined && <span className={styles.count}>{option.count}</span>}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
