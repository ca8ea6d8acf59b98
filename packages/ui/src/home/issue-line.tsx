import { StatusIcon } from "../controls/status-icon.tsx";
import type { MyIssue } from "./home-model.ts";
import { HomeRow } from "./home-row.tsx";
import styles from "./issue-line.module.css";
import type { Place } from "./places.ts";

export interface IssueLineProps {
  place: Place;
  issue: MyIssue;
  now: number;
  onOpen: (entityId: string) => void;
}

/** An open issue of the reader's. */
export function IssueLine({ place, issue, now, onOpen }: IssueLineProps) {
  const { entityId, ref, title, status, statusCategory, updatedAt } = issue;
  return (
    <HomeRow
      place={place}
      isShort
      icon={<StatusIcon category={statusCategory} label={status} />}
      title={
        <>
          <span className={styles.ref}>{ref}</span> {title}
        </>
      }
      state={<span className={styles.status}>{status}</span>}
      at={updatedAt}
      now={now}
      onOpen={() => onOpen(entityId)}
    />
  );
}
