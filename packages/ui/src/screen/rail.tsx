import type { ComponentProps, ReactNode } from "react";
import styles from "./rail.module.css";

export interface RailProps extends ComponentProps<"aside"> {
  /** Names it for assistive technology. */
  label: string;
  /** In px. */
  width?: number;
}

/** What is known of the page's object, beside it. It scrolls by itself. */
export function Rail({ label, width = 280, className, ...rest }: RailProps) {
  return (
    <aside
      aria-label={label}
      className={`${styles.rail} ${className ?? ""}`}
      style={{ width }}
      {...rest}
    />
  );
}

export interface RailCaptionProps {
  /** A small button at its end: "Attach", "Add". */
  action?: ReactNode;
  children: ReactNode;
}

/** Begins a part of a rail. */
export function RailCaption({ action, children }: RailCaptionProps) {
  return (
    <header className={styles.caption}>
      <h2>{children}</h2>
      {action}
    </header>
  );
}
