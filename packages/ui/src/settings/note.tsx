import type { ReactNode } from "react";
import { showWhole } from "../screen/show-whole.ts";
import styles from "./settings-form.module.css";

export interface NoteProps {
  tone: "done" | "fail";
  children: ReactNode;
}

/** What came of a write, beside the control that sent it. */
export const Note = ({ tone, children }: NoteProps) => (
  <span
    ref={showAnswer}
    role={tone === "fail" ? "alert" : "status"}
    className={styles.note}
    data-tone={tone}
  >
    {children}
  </span>
);

/** A control at the window's lower edge has its answer below it. What a page begins with moves nothing. */
function showAnswer(note: HTMLElement | null): void {
  const isAnswer = note?.closest("section")?.contains(document.activeElement);
  if (isAnswer) showWhole(note);
}
