import type { ReactNode } from "react";
import styles from "./problem-box.module.css";

export interface ProblemBoxProps {
  /** What went wrong, as a sentence. */
  title: string;
  /** What to do about it. */
  children?: ReactNode;
}

/** Stands under what did not work, and is read out when it appears. */
export function ProblemBox({ title, children }: ProblemBoxProps) {
  return (
    <div role="alert" className={styles.problem}>
      <strong>{title}</strong>
      {children && <div>{children}</div>}
    </div>
  );
}
