import { type SessionStatus, sessionStateLabel } from "@quillmere/schema/session-status.ts";
import styles from "./status-line.module.css";
import { statusDetail, statusSentence } from "./status-words.ts";

export interface SessionStatusLineProps {
  status: SessionStatus;
  /** Without the words behind the state, which the tooltip still has. */
  stateOnly?: boolean;
  className?: string;
}

/** Where a session stands, on one line under its title. */
export function SessionStatusLine({ status, stateOnly, className = "" }: SessionStatusLineProps) {
  const detail = stateOnly ? null : statusDetail(status);
  return (
    <span className={`${styles.line} ${className}`} title={statusSentence(status)}>
      <span className={styles.state} data-state={status.state}>
        {sessionStateLabel(status)}
      </span>
      {detail && <span className={styles.detail}> {detail}</span>}
    </span>
  );
}
