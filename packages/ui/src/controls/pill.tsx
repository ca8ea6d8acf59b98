import type { ReactNode } from "react";
import { RunDot, type Tone } from "../marks/run-dot.tsx";
import styles from "./pill.module.css";

export interface PillProps {
  tone?: Tone;
  /** Only its label is coloured: for rows, where a full tint would shout. */
  outlined?: boolean;
  /** 28 high, beside buttons. */
  large?: boolean;
  /** Facts behind the label, in a quiet ink: marks, a time, a count. */
  facts?: ReactNode;
  children: ReactNode;
}

/** A state in words, behind its dot. */
export function Pill({ tone, outlined, large, facts, children }: PillProps) {
  return (
    <span
      className={styles.pill}
      data-tone={tone}
      data-outlined={outlined || undefined}
      data-large={large || undefined}
    >
      <RunDot tone={tone} />
      {children}
      {facts && <span className={styles.facts}>{facts}</span>}
    </span>
  );
}

/** A small remark beside a title. */
export function Badge({ children }: { children: ReactNode }) {
  return <span className={styles.badge}>{children}</span>;
}

/** A small fact beside a name: "Archived", "Private". */
export function Tag({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <span className={styles.tag} title={title}>
      {children}
    </span>
  );
}

/** One label of an issue. Labels stay grey, so that only states have a hue. */
export function LabelPill({ label }: { label: string }) {
  return (
    <span className={styles.label} title={label}>
      {label}
    </span>
  );
}
