/*
 * Lays out the side column of an issue's page. The session list is used only for its length, which
 * goes to the properties and helps to decide whether the closing note appears. Commits are drawn
 * as rows in a folded list. The docs come ready-made from the caller and are placed as they are.
 */
import type { IssueDetail, IssueRow } from "@quillmere/schema/procedures/issues.ts";
import type { ReactNode, Ref } from "react";
import { Rail } from "../screen/rail.tsx";
import { FoldedList } from "./folded-list.tsx";
import { IssueCommitRow } from "./issue-commit-row.tsx";
import { IssueProperties, type IssuePropertiesProps } from "./issue-properties.tsx";
import styles from "./issue-rail.module.css";
import { IssueSection } from "./section.tsx";

/**
 * `sessionCount` is left out of the props because the rail derives it from `detail.sessions`, so a
 * caller cannot pass a number that disagrees with the list.
 */
export interface IssueRailProps extends Omit<IssuePropertiesProps, "sessionCount"> {
  ref: Ref<HTMLElement>;
  issue: IssueRow;
  detail: Pick<IssueDetail, "sessions" | "commits">;
  /** Below the commits. */
  docs?: ReactNode;
}

/** Beside an issue's story: its properties, its commits and its docs. */
export function IssueRail({ ref, detail, docs, ...properties }: IssueRailProps) {
  // The closing note needs both lists empty: one session without commits already hides it, while
  // docs have no say.
  const { sessions, commits } = detail;
  return (
    <Rail ref={ref} label="Issue details" className={styles.rail} style={{}}>
      <IssueProperties {...properties} sessionCount={sessions.length} />
      {commits.length > 0 && (
        <IssueSection title="Commits" count={commits.length}>
          <FoldedList items={commits} noun="commits">
            {(commit) => (
              <li key={`${commit.repo} ${commit.sha} ${commit.message}`}>
                <IssueCommitRow commit={commit} />
              </li>
            )}
          </FoldedList>
        </IssueSection>
      )}
      {docs}
      {sessions.length + commits.length === 0 && (
        <p className={styles.none}>
          Nothing has touched this issue yet. When a session works it, the commits it produces land
          here.
        </p>
      )}
    </Rail>
  );
}
