import { ChevronDown } from "lucide-react";
import { type ComponentProps, type RefObject, useEffect, useRef } from "react";
import styles from "./select.module.css";

interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<"select">, "value" | "onChange" | "ref"> {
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
  const box = useRef<HTMLSelectElement>(null);
  useEffect(() => keepEscape(box), []);
  return (
    <span className={`${styles.frame} ${className ?? ""}`}>
      <select
        ref={box}
        className={styles.select}
        aria-label={label}
        data-testid={testId}
        value={value}
        onChange={({ target }) => {
          const chosen = options.find((option) => option.value === target.value);
          if (chosen) onValueChange(chosen.value);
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

/**
 * Open choices have the focus. The browser closes them at Escape, and no panel or form around them
 * hears of the key: a popover listens before any element does.
 */
function keepEscape(box: RefObject<HTMLSelectElement | null>): () => void {
  const listen = (event: KeyboardEvent) => {
    const isChoice = event.target instanceof HTMLOptionElement;
    if (event.key !== "Escape" || !isChoice || !box.current?.contains(event.target)) return;
    event.stopPropagation();
  };
  window.addEventListener("keydown", listen, { capture: true });
  return () => window.removeEventListener("keydown", listen, { capture: true });
}
