/*
 * Composes the main column of an issue's page, from title and description down to sessions and
 * decisions. Two sources feed it: `made` carries the issue as edited here, with the callbacks that
 * save, and `detail` carries the sessions, decisions and dates as they were read. The title and
 * description therefore show an edit at once. Whether a session is active at `now` decides if the
 * dispatch panel may appear.
 */
import type { IssueDetail } from "@quillmere/schema/procedures/issues.ts";
import type { ReactNode } from "react";
import { absoluteTime, timeAgo } from "../format/time.tsx";
import { isActiveIssue } from "../issues/issue-filters.ts";
import { trackerName } from "../issues/tracker-name.ts";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { sessionState } from "../session-state/session-state.ts";
import { DecisionLog } from "./decision-log.tsx";
import { FoldedList } from "./folded-list.tsx";
import { IssueDescription } from "./issue-description.tsx";
import { IssueSessionRow } from "./issue-session-row.tsx";
import styles from "./issue-story.module.css";
import { IssueTitle } from "./issue-title.tsx";
import { RunningCard } from "./running-card.tsx";
import { IssueSection } from "./section.tsx";
import type { IssueChanges } from "./use-issue-changes.ts";

const NO_SESSIONS = "No sessions yet. When an agent works on this issue, its session links here.";
/**
 * Shown in place of an empty description for issues of kind "ticket", whose description cannot be
 * edited here even when the issue is writable.
 */
const METADATA_ONLY =
  "Tracker sync is metadata-only, so Quillmere holds this issue’s title, status, priority, labels and assignee, not its body. What it does hold is the sessions that worked it, what they decided, and what they committed.";

export interface IssueStoryProps {
  detail: IssueDetail;
  now: number;
  /**
   * Has to come from the same `detail`, since the two are drawn side by side as one issue.
   */
  made: IssueChanges;
  /** Below the description, while the issue is open and nobody works on it. */
  dispatchPanel?: ReactNode;
  /**
   * Replaces the standard sentence only when it is undefined; passing null leaves the box empty.
   */
  noSessions?: ReactNode;
  /** Without decisions the page has no log. */
  hideEmptyDecisions?: boolean;
  /** The agents' marks keep to the quiet ink. */
  muteAgentMarks?: boolean;
  /** At the end. */
  children?: ReactNode;
}

/** What an issue is about, who worked on it and what they decided. */
export function IssueStory(props: IssueStoryProps) {
  const { detail, now, made, dispatchPanel, noSessions = NO_SESSIONS } = props;
  // An empty log disappears only when `hideEmptyDecisions` is set; by default it stays and
  // explains how decisions get there.
  const { hideEmptyDecisions = false, muteAgentMarks, children } = props;
  const { sessions, decisions } = detail;
  const { issue, description } = made;
  // Part of both draft keys, so a half-written title or description stays with its own issue when
  // another one is opened.
  const { entityId } = issue;
  // The same test by which `RunningCard` picks its session, so the dispatch panel and the card
  // never show together. For a closed issue without an active session neither appears.
  const isRunning = sessions.some((session) => sessionState(session, now) === "active");
  return (
    <div className={styles.story}>
      <div>
        <IssueTitle
          title={issue.title}
          editable={issue.writable}
          draftKey={`issue-title:${entityId}`}
          mark={made.mark}
          onSave={made.rename}
        />
        <Origin detail={detail} now={now} />
      </div>
      <IssueDescription
        description={description}
        editable={issue.writable && issue.kind === "item"}
        empty={issue.kind === "ticket" ? METADATA_ONLY : "No description."}
        draftKey={`issue-description:${entityId}`}
        onSave={made.describe}
      />
      {isActiveIssue(issue) && !isRunning && dispatchPanel}
      <RunningCard sessions={sessions} now={now} />
      <IssueSection title="Sessions">
        {sessions.length === 0 && <div className={styles.none}>{noSessions}</div>}
        <FoldedList items={sessions} noun="sessions">
          {(session) => (
            <li key={session.sessionId}>
              <IssueSessionRow session={session} now={now} muted={muteAgentMarks} />
            </li>
          )}
        </FoldedList>
      </IssueSection>
      {!(hideEmptyDecisions && decisions.length === 0) && <Decisions detail={detail} />}
      {children}
    </div>
  );
}

/** Since when there is the issue, or where it comes from. */
function Origin({ detail: { createdAt, issue }, now }: { detail: IssueDetail; now: number }) {
  // Used only when `createdAt` is missing. Without a provider the text says "the tracker", and
  // without `updatedAt` the second half is dropped.
  const { provider, updatedAt } = issue;
  // The relative age is what one reads; the exact time is in the tooltip.
  const ago = (iso: string) => <time title={absoluteTime(iso)}>{timeAgo(iso, now)}</time>;
  return (
    <p className={styles.origin}>
      {createdAt ? (
        <>Created {ago(createdAt)}</>
      ) : (
        <>
          Synced from {provider ? trackerName(provider) : "the tracker"}
          {updatedAt && <>, updated {ago(updatedAt)}</>}
        </>
      )}
    </p>
  );
}

/**
 * Reads the issue from `detail`, not from the edited copy, which suffices because only its id and
 * ref are used. The sessions go along so that a decision can be matched to the session it came
 * from. The link to Knowledge is left out while there are no decisions to open.
 */
function Decisions({ detail: { issue, decisions, sessions } }: { detail: IssueDetail }) {
  return (
    <IssueSection
      title="Decision log"
      count={decisions.length}
      action={
        decisions.length > 0 && (
          <UiLink href={`/knowledge#log/${issue.entityId}`}>Open in Knowledge</UiLink>
        )
      }
    >
      <DecisionLog
        size="inline"
        decisions={decisions}
        sessions={sessions}
        sessionLink={sessionHref}
        empty={
          <p className={styles.none}>
            No decisions yet. When a person or one of this issue’s sessions records a decision about{" "}
            {issue.ref}, it lands here with its citation.
          </p>
        }
      />
    </IssueSection>
  );
}
