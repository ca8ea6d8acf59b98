import type { ReactNode } from "react";
import cap from "./key-cap.module.css";
import styles from "./key-legend.module.css";

export interface LegendEntry {
  /** The keys that do it, as the reader's keyboard labels them. */
  keys: readonly string[];
  /** In one or two words. */
  what: string;
}

/** What the keys do here, along the foot of a list: as many as one line has room for. */
export function KeyLegend({
  entries,
  children,
}: {
  entries: readonly LegendEntry[];
  /** Stands at the right end. */
  children?: ReactNode;
}) {
  return (
    <footer className={styles.legend}>
      <div className={styles.entries}>
        {entries.map(({ keys, what }) => (
          <span key={what}>
            {keys.map((key) => (
              <kbd key={key} className={cap.cap}>
                {key}
              </kbd>
            ))}
            {what}
          </span>
        ))}
      </div>
      {children && <div className={styles.end}>{children}</div>}
    </footer>
  );
}
