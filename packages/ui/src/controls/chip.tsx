import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import styles from "./chip.module.css";
import { PlainButton, type PlainButtonProps } from "./plain-button.tsx";

export interface ChipProps extends PlainButtonProps {
  icon?: ReactNode;
  /** Given, the chip is a switch: a filter that is on or off. */
  pressed?: boolean;
  tone?: "quiet" | "fail";
  /** It opens a list to choose from. */
  chooses?: boolean;
}

/** A filter to press, or the value of a choice. */
export function Chip(props: ChipProps) {
  const { icon, pressed, tone, chooses, className, children, ...rest } = props;
  return (
    <PlainButton
      className={`${styles.chip} ${className ?? ""}`}
      aria-pressed={pressed}
      data-tone={tone}
      {...rest}
    >
      {icon}
      <span className={styles.label}>{children}</span>
      {chooses && <ChevronDown className={styles.chevron} size={12} />}
    </PlainButton>
  );
}
