import type { ComponentProps, MouseEvent } from "react";
import styles from "./plain-button.module.css";

export interface PlainButtonProps extends ComponentProps<"button"> {
  testId?: string;
}

/**
 * A button with the common states and no look of its own. When it gets disabled it keeps the focus
 * it has, is skipped by Tab and still shows its tooltip, which the browser's disabled buttons do not.
 */
export function PlainButton({ disabled, testId, onClick, ...rest }: PlainButtonProps) {
  return (
    <button
      type="button"
      data-testid={testId}
      {...rest}
      className={`${styles.plain} ${rest.className ?? ""}`}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? -1 : rest.tabIndex}
      onClick={disabled ? swallow : onClick}
    />
  );
}

function swallow(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
