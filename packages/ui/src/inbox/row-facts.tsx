import type { InboxRow } from "@quillmere/schema/inbox.ts";
import type { ReactNode } from "react";
import { issueIn, kindWords } from "./inbox-model.ts";
import styles from "./row-facts.module.css";

/** The line under a row's name: its kind, the issue, and what else there is to say. */
export function RowFacts({ row, children }: { row: InboxRow; children?: ReactNode }) {
  const { label, tone } = kindWords(row);
  const issue = issueIn(row);
  return (
    <span className={styles.facts}>
      <span className={styles.kind} data-tone={tone}>
        {label}
      </span>
      {issue && <span className={styles.ref}>{issue.ref}</span>}
      {children}
    </span>
  );
}
