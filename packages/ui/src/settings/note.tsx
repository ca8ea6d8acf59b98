import type { ReactNode } from "react";
import styles from "./settings-form.module.css";

export interface NoteProps {
  tone: "done" | "fail";
  children: ReactNode;
}

/** What came of a write, beside the control that sent it. */
export const Note = ({ tone, children }: NoteProps) => (
  <span role={tone === "fail" ? "alert" : "status"} className={styles.note} data-tone={tone}>
    {children}
  </span>
);
