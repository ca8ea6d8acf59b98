import type { ReactNode } from "react";
import styles from "./centered.module.css";

/** A narrow column in the middle of the panel; it scrolls when it is taller. */
export function Centered({ testId, children }: { testId?: string; children: ReactNode }) {
  return (
    <div className={styles.centred} data-testid={testId}>
      <div>{children}</div>
    </div>
  );
}
