import { Fragment, type ReactNode } from "react";
import styles from "./facts.module.css";

export interface Fact {
  name: string;
  value: ReactNode;
}

export interface FactsProps {
  facts: readonly Fact[];
  /** How wide the column of the names is, in px. */
  names?: number;
}

/** What is known of something: names in one column, what they say beside them. */
export function Facts({ facts, names = 92 }: FactsProps) {
  return (
    <dl className={styles.facts} style={{ gridTemplateColumns: `${names}px minmax(0, 1fr)` }}>
      {facts.map(({ name, value }) => (
        <Fragment key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
