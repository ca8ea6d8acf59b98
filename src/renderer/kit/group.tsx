import type { ReactNode } from "react";
import styles from "./kit.module.css";

export function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.group}>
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
