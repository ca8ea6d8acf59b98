import { Children, type ReactNode, useState } from "react";
import { QuietButton } from "../controls/button.tsx";
import styles from "./desk-section.module.css";

export interface DeskSectionProps {
  title: string;
  count?: number;
  /** At the right of the title. */
  action?: ReactNode;
  /** Rows that show at first; a press shows the others. */
  shown?: number;
  /** Stands in place of rows, where there are none. */
  empty?: ReactNode;
  foot?: string;
  /** One element for each row. */
  children?: ReactNode;
}

/** Rows in one frame under their heading. */
export function DeskSection(props: DeskSectionProps) {
  const { title, count = 0, action, shown = Infinity, empty, foot, children } = props;
  const [isWhole, setWhole] = useState(false);
  const rows = Children.toArray(children);
  const hidden = rows.length - shown;
  return (
    <section aria-label={title} className={styles.section}>
      <header className={styles.head}>
        <h2>{title}</h2>
        {count > 0 && <span className={styles.count}>{count}</span>}
        <span className={styles.space} />
        {action}
      </header>
      {rows.length > 0 ? (
        <div className={styles.rows}>{isWhole ? rows : rows.slice(0, shown)}</div>
      ) : (
        <p className={styles.quiet}>{empty}</p>
      )}
      {hidden > 0 && (
        <QuietButton size="small" className={styles.more} onClick={() => setWhole(!isWhole)}>
          {isWhole ? "Show fewer" : `Show ${hidden} more`}
        </QuietButton>
      )}
      {foot && <p className={styles.quiet}>{foot}</p>}
    </section>
  );
}
