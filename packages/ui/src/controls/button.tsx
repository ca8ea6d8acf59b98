import styles from "./button.module.css";
import { KeyCap } from "./key-cap.tsx";
import { PlainButton, type PlainButtonProps } from "./plain-button.tsx";

export interface ButtonProps extends PlainButtonProps {
  /** 24 or 32 high instead of 28. */
  size?: "small" | "setup";
  /** The key that does the same, shown at the end: "mod+enter", "c". */
  keys?: string;
  /** Given, the button says whether it is pressed and keeps its ground while it is. */
  pressed?: boolean;
}

type Tone = "primary" | "secondary" | "quiet" | "danger";

/** The main action. At most one stands in each area. */
export const PrimaryButton = (props: ButtonProps) => <Button tone="primary" {...props} />;

export const SecondaryButton = (props: ButtonProps) => <Button tone="secondary" {...props} />;

/** No ground until the pointer is over it. */
export const QuietButton = (props: ButtonProps) => <Button tone="quiet" {...props} />;

/** Only for the button that confirms what cannot be undone. */
export const DangerButton = (props: ButtonProps) => <Button tone="danger" {...props} />;

function Button(props: ButtonProps & { tone: Tone }) {
  const { tone, size, keys, pressed, className, children, ...rest } = props;
  return (
    <PlainButton
      className={`${styles.button} ${className ?? ""}`}
      data-tone={tone}
      data-size={size}
      aria-pressed={pressed}
      {...rest}
    >
      {children}
      {keys && <KeyCap combo={keys} />}
    </PlainButton>
  );
}
