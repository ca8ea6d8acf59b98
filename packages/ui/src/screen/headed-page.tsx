import type { ReactNode } from "react";
import styles from "./headed-page.module.css";

/** A screen whose header stays while the rest scrolls. */
export const HeadedPage = ({ header, children }: { header: ReactNode; children: ReactNode }) => (
  <div className={styles.page}>
    {header}
    <div className={styles.body}>{children}</div>
  </div>
);
