import type { ReactNode } from "react";
import styles from "./opening-line.module.css";

/** In place of a session's page: it is being opened, or why it cannot be. */
export function OpeningLine({ children }: { children: ReactNode }) {
  return <p className={styles.line}>{children}</p>;
}
