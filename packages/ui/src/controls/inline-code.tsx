import type { ReactNode } from "react";
import styles from "./inline-code.module.css";

/** A command in a sentence. */
export const InlineCode = ({ children }: { children: ReactNode }) => (
  <code className={styles.code}>{children}</code>
);
