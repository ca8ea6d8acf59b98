import type { ReactNode } from "react";
import styles from "./meta-line.module.css";

/** Small facts in one quiet line, with a dot between them. Each child is one; it wraps when narrow. */
export const MetaLine = ({ children }: { children: ReactNode }) => (
  <p className={styles.line}>{children}</p>
);
