import type { IssueDetail } from "@quillmere/schema/procedures/issues.ts";
import { ArrowDown, ArrowUp, ChevronRight, Trash2 } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { PrimaryButton, QuietButton } from "../controls/button.tsx";
import { useCopied } from "../controls/copy-button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { absoluteTime, timeAgo, useNow } from "../format/time.tsx";
import { DeleteIssuesDialog } from "../issues/delete-issues-dialog.tsx";
import { isActiveIssue } from "../issues/issue-filters.ts";
import type { IssueNeighbors } from "../issues/issue-groups.ts";
import type { KeyAction, PropertyField } from "../issues/issue-keys.ts";
import type { IssueWrites } from "../issues/issue-writes.ts";
import { useIssuesHost } from "../issues/issues-host.tsx";
import type { IssuePlaces } from "../issues/property-choices.tsx";
import { PropertyMenu } from "../issues/property-menu.tsx";
import { trackerName } from "../issues/tracker-name.ts";
import { useForgetIssues } from "../issues/use-forget-issues.ts";
import { issueHref, sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import type { Spot } from "../menus/popover.tsx";
import { Rail } from "../screen/rail.tsx";
import { sessionState } from "../session-state/session-state.ts";
import { classifyHref } from "../tabs/tab-kinds.ts";
import { useTabMeta } from "../tabs/tab-meta.ts";
import { DecisionLog } from "./decision-log.tsx";
import { FoldedList } from "./folded-list.tsx";
import { IssueCommitRow } from "./issue-commit-row.tsx";
import { IssueDescription } from "./issue-description.tsx";
import styles from "./issue-page.module.css";
import { IssueProperties } from "./issue-properties.tsx";
import { IssueSessionRow } from "./issue-session-row.tsx";
import { IssueTitle } from "./issue-title.tsx";
import { RunningCard } from "./running-card.tsx";
import { IssueSection } from "./section.tsx";
import { useIssueChanges } from "./use-issue-changes.ts";
import { useIssuePageKeys } from "./use-issue-page-keys.ts";

const COPIED_MS = 1_800;

interface DispatchedIssue {
  ref: string;
  title: string;
  description: string | null;
  /** Only an issue that Quillmere holds itself has one. */
  entityId?: string;
}

export interface IssuePageProps {
  detail: IssueDetail;
  neighbors: IssueNeighbors;
  places: IssuePlaces;
  writes: IssueWrites;
  /** What "Copy link" copies. */
  link?: string;
  /** Reads the issue anew. */
  onChanged?: () => void;
  /** Starts an agent's session on the issue. `decisions` is what was recorded about it. */
  onDispatch?: (issue: DispatchedIssue, decisions: string[]) => void;
  /** Names what `onDispatch` does. */
  dispatchLabel?: string;
  /** Below the description, while the issue is open and nobody works on it. */
  dispatchPanel?: ReactNode;
  noSessions?: ReactNode;
  /** Without decisions the page has no log. */
  hideEmptyDecisions?: boolean;
  /** Where the issue stands among the others. */
  positionLabel?: (position: number, total: number) => string;
  /** The agents' marks keep to the quiet ink. */
  muteAgentMarks?: boolean;
  /** Escape leads to the list, if nothing is open that it closes. */
  escapeGoesBack?: boolean;
  /** The page takes no keys. */
  blocked?: boolean;
  /** In the rail, below the commits. */
  docs?: ReactNode;
  /** At the end of the page. */
  children?: ReactNode;
}

/** One issue: what it is, who works on it and what came of that. Draw it with the issue's id as its key. */
export function IssuePage(props: IssuePageProps) {
  const { detail, neighbors, places, writes, link, onChanged, onDispatch } = props;
  const {
    dispatchLabel = "Dispatch…",
    noSessions = NO_SESSIONS,
    hideEmptyDecisions = false,
    positionLabel = (position, total) => `${position} / ${total}`,
    escapeGoesBack = true,
    blocked = false,
  } = props;
  const { open, formatKey } = useIssuesHost();
  const { sessions, decisions, commits } = detail;
  const now = useNow();
  const made = useIssueChanges({ detail, places, writes, onChanged });
  const { issue, description } = made;
  const { entityId, ref, title } = issue;
  const [menu, setMenu] = useState<{ field: PropertyField; at: Spot }>();
  const [isDeleting, setDeleting] = useState(false);
  const rail = useRef<HTMLElement>(null);
  const forgetIssues = useForgetIssues();
  const { isCopied, copy } = useCopied(COPIED_MS);
  useTabMeta({ tabKey: classifyHref(issueHref(issue))?.key, title, idText: ref });

  const isOpen = isActiveIssue(issue);
  const isRunning = sessions.some((session) => sessionState(session, now) === "active");
  const dispatch =
    isOpen && onDispatch
      ? () =>
          onDispatch(
            { ref, title, description, entityId: detail.itemId ? entityId : undefined },
            decisions.map(({ statement }) => statement),
          )
      : undefined;
  const askDelete = () => {
    setMenu(undefined);
    setDeleting(true);
  };
  const openNeighbor = (href: string | null) => {
    if (href) open(href);
  };

  useIssuePageKeys(blocked, (action: KeyAction) => {
    switch (action.kind) {
      case "move":
        openNeighbor(action.delta === 1 ? neighbors.next : neighbors.prev);
        return true;
      case "picker":
        setMenu({ field: action.field, at: spotOf(action.field, rail.current) });
        return true;
      case "delete":
        askDelete();
        return true;
      case "create":
        open("/issues");
        return true;
      case "dispatch":
        dispatch?.();
        return dispatch !== undefined;
      case "escape":
        if (escapeGoesBack) open("/issues");
        return escapeGoesBack;
      default:
        return false;
    }
  });

  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <UiLink href="/issues">Issues</UiLink>
        <ChevronRight size={14} aria-hidden />
        <span className={styles.ref}>{ref}</span>
        {neighbors.total > 0 && (
          <span className={styles.position}>
            {positionLabel(neighbors.position, neighbors.total)}
          </span>
        )}
        <IconButton
          label="Previous issue"
          disabled={!neighbors.prev}
          onClick={() => openNeighbor(neighbors.prev)}
        >
          <ArrowUp />
        </IconButton>
        <IconButton
          label="Next issue"
          disabled={!neighbors.next}
          onClick={() => openNeighbor(neighbors.next)}
        >
          <ArrowDown />
        </IconButton>
        {link && (
          <QuietButton onClick={() => void copy(link)}>
            {isCopied ? "Copied" : "Copy link"}
          </QuietButton>
        )}
        <IconButton
          label="Delete issue"
          title={`Delete from Quillmere (${formatKey("mod+backspace")})`}
          onClick={askDelete}
        >
          <Trash2 />
        </IconButton>
        {dispatch && (
          <PrimaryButton keys="D" onClick={dispatch}>
            {dispatchLabel}
          </PrimaryButton>
        )}
      </header>
      <div className={styles.columns}>
        <div className={styles.main}>
          <div className={styles.content}>
            <div>
              <IssueTitle
                title={title}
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
            {isOpen && !isRunning && props.dispatchPanel}
            <RunningCard sessions={sessions} now={now} />
            <IssueSection title="Sessions">
              {sessions.length === 0 && <div className={styles.none}>{noSessions}</div>}
              <FoldedList items={sessions} noun="sessions">
                {(session) => (
                  <li key={session.sessionId}>
                    <IssueSessionRow session={session} now={now} muted={props.muteAgentMarks} />
                  </li>
                )}
              </FoldedList>
            </IssueSection>
            {!(hideEmptyDecisions && decisions.length === 0) && (
              <IssueSection
                title="Decision log"
                count={decisions.length}
                action={
                  decisions.length > 0 && (
                    <UiLink href={`/knowledge#log/${entityId}`}>Open in Knowledge</UiLink>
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
                      No decisions yet. When a person or one of this issue’s sessions records a
                      decision about {ref}, it lands here with its citation.
                    </p>
                  }
                />
              </IssueSection>
            )}
            {props.children}
          </div>
        </div>
        <Rail ref={rail} label="Issue details" className={styles.rail} style={{}}>
          <IssueProperties
            issue={issue}
            places={places}
            sessionCount={sessions.length}
            error={made.error}
            onOpen={(field, at) => setMenu({ field, at })}
          />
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
          {props.docs}
          {sessions.length + commits.length === 0 && (
            <p className={styles.none}>
              Nothing has touched this issue yet. When a session works it, the commits it produces
              land here.
            </p>
          )}
        </Rail>
      </div>
      {menu && (
        <PropertyMenu
          {...menu}
          key={menu.field}
          targets={[issue]}
          places={places}
          onApply={(choice) => void made.apply(menu.field, choice)}
          onClose={() => setMenu(undefined)}
        />
      )}
      {isDeleting && (
        <DeleteIssuesDialog
          issues={[issue]}
          remove={writes.remove}
          onDeleted={(ids) => {
            open(neighbors.next ?? neighbors.prev ?? "/issues");
            // Where the next issue has a tab already, that one is shown, and this tab would stay.
            forgetIssues(ids);
          }}
          onClose={() => setDeleting(false)}
        />
      )}
    </div>
  );
}

/** Where a menu opens that a key asked for: at the value that it changes. */
function spotOf(field: PropertyField, rail: HTMLElement | null): Spot {
  const value = rail?.querySelector(`[data-field="${field}"]`);
  // Below a narrow page's text it may be out of sight.
  value?.scrollIntoView({ block: "nearest" });
  const { left = 0, bottom = 0 } = value?.getBoundingClientRect() ?? {};
  return { x: left, y: bottom };
}

const NO_SESSIONS = "No sessions yet. When an agent works on this issue, its session links here.";
const METADATA_ONLY =
  "Tracker sync is metadata-only, so Quillmere holds this issue’s title, status, priority, labels and assignee, not its body. What it does hold is the sessions that worked it, what they decided, and what they committed.";

/** Since when there is the issue, or where it comes from. */
function Origin({ detail: { createdAt, issue }, now }: { detail: IssueDetail; now: number }) {
  const { provider, updatedAt } = issue;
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
