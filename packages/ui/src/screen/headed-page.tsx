import type { ReactNode } from "react";
import styles from "./headed-page.module.css";

export interface HeadedPageProps {
  header: ReactNode;
  /** It holds a column that stays in the middle, also beside a scroll bar. */
  isCentred?: boolean;
  children: ReactNode;
}

/** A screen whose header stays while the rest scrolls. */
export const HeadedPage = ({ header, isCentred, children }: HeadedPageProps) => (
  <div className={styles.page}>
    {header}
    <div className={styles.body} data-centred={isCentred}>
      {children}
    </div>
  </div>
);
