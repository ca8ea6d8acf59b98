import type { DecisionLog as Log } from "@quillmere/schema/procedures/decisions.ts";
import { ChevronLeft, ShieldCheck, Terminal } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { ipcSentence } from "../errors/sentence.ts";
import { DecisionLog } from "../issue/decision-log.tsx";
import { issueHref, sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import styles from "./decision-log-page.module.css";
import { type LogPage, useKnowledge } from "./knowledge-host.tsx";
import { sessionTitle } from "./knowledge-model.ts";

export interface DecisionLogPageProps {
  log: Log;
  /** The id of the entry that a link led to. */
  marked?: string;
  onBack: () => void;
}

/** Everything that was decided about one issue. */
export function DecisionLogPage({ log, marked, onBack }: DecisionLogPageProps) {
  const { issue, sessions } = log;
  const { ref, title, status, statusCategory } = issue;
  const { entries, hasMore, isLoading, failure, loadMore } = useLogEntries(log, marked);
  return (
    <section aria-label={`Decision log for ${ref}`} className={styles.page}>
      <header className={styles.line}>
        <QuietButton size="small" onClick={onBack}>
          <ChevronLeft size={14} />
          Decision logs
        </QuietButton>
        <UiLink href={issueHref(issue)}>Open issue</UiLink>
      </header>
      <p className={styles.about}>
        <StatusIcon category={statusCategory} label={status} />
        <code>{ref}</code>
        {status}
      </p>
      <h2>{title}</h2>
      <p className={styles.quiet}>
        Every decision, process, commitment and ownership claim recorded about {ref}, and in the
        sessions working on it, newest first, each citing the event that recorded it.
      </p>
      <p className={styles.quiet}>
        <ShieldCheck size={13} aria-hidden /> Secrets and keys are redacted before anything is
        stored or sent to an agent.
      </p>
      <section aria-label="Sessions" className={styles.sessions}>
        <h3>Sessions {sessions.length > 0 && <span>{sessions.length}</span>}</h3>
        {sessions.length === 0 && <p className={styles.quiet}>No session is tied to {ref} yet.</p>}
        {sessions.map((session) => (
          <UiLink key={session.sessionId} href={sessionHref(session)}>
            <Terminal size={13} aria-hidden />
            {sessionTitle(session)}
          </UiLink>
        ))}
      </section>
      <DecisionLog
        decisions={entries}
        marked={marked}
        sessions={sessions.map((session) => ({
          ...session,
          displayTitle: sessionTitle(session),
        }))}
        sessionLink={sessionHref}
        empty={
          <p className={styles.quiet}>{isLoading ? "Loading entries" : "Nothing recorded here."}</p>
        }
      />
      {failure && (
        <p role="alert" className={styles.failure}>
          Could not load the rest of this log: {failure}{" "}
          <SecondaryButton size="small" onClick={() => void loadMore()}>
            Try again
          </SecondaryButton>
        </p>
      )}
      {hasMore && !failure && (
        <SecondaryButton disabled={isLoading} onClick={() => void loadMore()}>
          {isLoading ? "Loading" : "Show older entries"}
        </SecondaryButton>
      )}
    </section>
  );
}

/** A summary's entries, read page by page until one is there. A whole log is shown as it came. */
function useLogEntries({ issue, decisions, decisionCount }: Log, sought: string | undefined) {
  const { readDecisionLog } = useKnowledge().host;
  const isPaged = decisionCount !== undefined && readDecisionLog !== undefined;
  const [read, setRead] = useState<LogPage>();
  const [isLoading, setLoading] = useState(isPaged);
  const [failure, setFailure] = useState<string>();
  const loadMore = async () => {
    if (!readDecisionLog) return;
    setLoading(true);
    setFailure(undefined);
    try {
      const page = await readDecisionLog(issue.entityId, read?.nextCursor ?? null);
      setRead({ ...page, entries: [...(read?.entries ?? []), ...page.entries] });
    } catch (error) {
      setFailure(ipcSentence(error, "the request failed"));
    }
    setLoading(false);
  };
  const entries = read?.entries ?? decisions;
  const isAll = read ? read.nextCursor === null : (decisionCount ?? 0) <= decisions.length;
  const isSeeking =
    read !== undefined &&
    !isAll &&
    sought !== undefined &&
    !entries.some(({ citationEventId }) => citationEventId === sought);
  const readOn = useEffectEvent(() => void loadMore());
  useEffect(() => {
    if (isPaged && (!read || isSeeking)) readOn();
  }, [isPaged, read, isSeeking]);
  return {
    entries,
    hasMore: isPaged && !isAll,
    isLoading,
    failure,
    loadMore,
  };
}
