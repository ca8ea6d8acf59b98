import type { ReactNode } from "react";
import styles from "./page-header.module.css";

export interface PageHeaderProps {
  title: ReactNode;
  /** One quiet line under the title. */
  detail?: string;
  actions?: ReactNode;
}

export function PageHeader({ title, detail, actions }: PageHeaderProps) {
  return (
    <header className={styles.header}>
      <div className={styles.words}>
        <h1 className={styles.title}>{title}</h1>
        {detail && <p className={styles.detail}>{detail}</p>}
      </div>
      {actions}
    </header>
  );
}

/** A narrow column in the middle of the panel; it scrolls when it is taller. */
export function Centered({ testId, children }: { testId?: string; children: ReactNode }) {
  return (
    <div className={styles.centred} data-testid={testId}>
      <div>{children}</div>
    </div>
  );
}
