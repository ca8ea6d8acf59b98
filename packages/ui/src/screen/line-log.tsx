import { useEffect, useRef } from "react";
import styles from "./line-log.module.css";

export interface LineLogProps {
  lines: readonly string[];
  /** Stands at the end while more will come. */
  working?: string;
}

/** What a program prints, with the newest line in view. */
export function LineLog({ lines, working }: LineLogProps) {
  const list = useRef<HTMLOListElement>(null);
  useEffect(() => {
    // Only the list scrolls, never the screen around it.
    if (list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [lines]);
  return (
    <ol ref={list} className={styles.log} aria-live="polite">
      {lines.map((line, at) => (
        <li key={at}>{line}</li>
      ))}
      {working && <li className={styles.working}>{working}</li>}
    </ol>
  );
}
