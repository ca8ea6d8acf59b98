import type { ReactNode } from "react";
import styles from "./section.module.css";

export interface IssueSectionProps {
  title: string;
  /** Beside the title; 0 stays out. */
  count?: number;
  /** At the right end. */
  action?: ReactNode;
  children: ReactNode;
}

/** A titled part of an issue's page or of its rail. */
export function IssueSection({ title, count, action, children }: IssueSectionProps) {
  return (
    <section className={styles.section} aria-label={title}>
      <header className={styles.head}>
        <h2>{title}</h2>
        {count ? <span>{count}</span> : null}
        {action}
      </header>
      {children}
    </section>
  );
}
