import styles from "./icon-button.module.css";
import { PlainButton, type PlainButtonProps } from "./plain-button.tsx";

export interface IconButtonProps extends PlainButtonProps {
  /** Its accessible name and its tooltip. */
  label: string;
  /** Given, the button says whether it is pressed and keeps its ground while it is. */
  pressed?: boolean;
  /** Whether the part that it shows and hides is open; the label says what a press does. */
  open?: boolean;
  /** Keys that do the same, as the reader's keyboard labels them. */
  shortcut?: string;
  /** 24 instead of 28. */
  size?: "small";
}

export function IconButton(props: IconButtonProps) {
  const { label, pressed, open, shortcut, size, className, ...rest } = props;
  return (
    <PlainButton
      aria-label={label}
      aria-pressed={pressed}
      aria-expanded={open}
      data-open={open || undefined}
      aria-description={shortcut} // the title would say the name again
      title={shortcut ? `${label} (${shortcut})` : label}
      className={`${styles.button} ${className ?? ""}`}
      data-size={size}
      {...rest}
    />
  );
}
