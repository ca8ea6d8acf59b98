import type { ReactNode } from "react";
import styles from "./kit.module.css";

interface GroupProps {
  title: string;
  /** Takes a row of its own. */
  wide?: boolean;
  children: ReactNode;
}

export function Group({ title, wide, children }: GroupProps) {
  return (
    <section className={styles.group} data-wide={wide}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

export const Row = ({ children }: { children: ReactNode }) => (
  <div className={styles.row}>{children}</div>
);

export const Framed = ({ children }: { children: ReactNode }) => (
  <div className={styles.framed}>{children}</div>
);
