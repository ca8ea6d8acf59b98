import type { ComponentProps } from "react";
import styles from "./card.module.css";

export interface CardProps extends ComponentProps<"div"> {
  /** It waits for the person: an open question, plan or permission. */
  waits?: boolean;
}

/** A group of things that belong together, set apart from the page. */
export function Card({ waits, className, ...rest }: CardProps) {
  return (
    <div
      className={`${styles.card} ${className ?? ""}`}
      data-tone={waits ? "wait" : undefined}
      {...rest}
    />
  );
}
