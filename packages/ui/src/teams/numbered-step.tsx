import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { Spoken } from "../controls/spoken.tsx";
import styles from "./numbered-step.module.css";

export interface NumberedStepProps {
  number: number;
  title: string;
  isDone?: boolean;
  children: ReactNode;
}

/** One step of a list to go through, with what does it. */
export function NumberedStep({ number, title, isDone, children }: NumberedStepProps) {
  return (
    <li className={styles.step}>
      <span className={styles.mark} data-done={isDone || undefined} aria-hidden>
        {isDone ? <Check size={12} /> : number}
      </span>
      <div className={styles.content}>
        <h2>
          {title}
          {isDone && <Spoken> (done)</Spoken>}
        </h2>
        {children}
      </div>
    </li>
  );
}
