import type { ReactNode } from "react";
import styles from "./spoken.module.css";

/** Read out, and not drawn. */
export function Spoken({ id, children }: { id?: string; children: ReactNode }) {
  return (
    <span id={id} className={styles.spoken}>
      {children}
    </span>
  );
}
