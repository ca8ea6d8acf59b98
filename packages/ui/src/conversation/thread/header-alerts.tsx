import styles from "./header-alerts.module.css";

export interface HeaderAlertsProps {
  /** Why the last stop failed. */
  stopError?: string;
  isConnected: boolean;
  /** What was looked for in vain. */
  lost?: string;
}

/** What went wrong on a session's page, beside its controls. */
export function HeaderAlerts({ stopError, isConnected, lost }: HeaderAlertsProps) {
  return (
    <>
      {(stopError || !isConnected) && (
        <p role="alert" className={styles.alert} title={stopError}>
          {stopError ?? "Lost the connection. Retrying."}
        </p>
      )}
      {lost && (
        <p role="alert" className={styles.alert} title={lost}>
          {lost}
        </p>
      )}
    </>
  );
}
