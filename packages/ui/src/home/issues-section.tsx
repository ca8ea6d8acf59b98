import type { HomeReads, MyIssue } from "./home-model.ts";
import { IssueLine } from "./issue-line.tsx";
import { MAX_SHOWN, type Placed } from "./places.ts";
import { NoRows, Section, SeeAll } from "./section.tsx";

export interface IssuesSectionProps {
  sections: HomeReads;
  now: number;
  onOpenIssue: (entityId: string) => void;
  onSeeIssues: () => void;
  onRetry: () => void;
  rows: readonly Placed<MyIssue>[];
  /** Of all, also those that are not shown. */
  count: number;
  /** There may be older ones that were not read. */
  isCut: boolean;
}

export function IssuesSection(props: IssuesSectionProps) {
  const { rows, count, isCut, sections, now, onOpenIssue, onSeeIssues, onRetry } = props;
  const { issues: status } = sections;
  return (
    <Section
      title="My issues"
      count={status === "ready" ? count : undefined}
      isCut={isCut}
      footer={count > MAX_SHOWN && <SeeAll place="Issues" onClick={onSeeIssues} />}
    >
      {rows.length === 0 && (
        <NoRows status={status} failed="Your issues did not load." onRetry={onRetry}>
          No open issues are assigned to you.
        </NoRows>
      )}
      <ul>
        {rows.map(({ row, ...place }) => (
          <IssueLine key={place.id} place={place} now={now} issue={row} onOpen={onOpenIssue} />
        ))}
      </ul>
    </Section>
  );
}
