/*
 * Draws one session as a single link, with a first line and up to two lines below it. Whether the
 * session is active at `now` decides most of it: an active one shows a live mark and, if the host
 * supplies one, a live line. Any other shows the age of its last event and its outcome. An
 * inferred link adds its evidence in both cases.
 */
import type { IssueRailSession } from "@quillmere/schema/procedures/issues.ts";
import { plural } from "@quillmere/schema/words.ts";
import { truncate } from "../format/text.ts";
import { absoluteTime, timeAgo } from "../format/time.tsx";
import { useIssuesHost } from "../issues/issues-host.tsx";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentAvatar } from "../marks/agent.tsx";
import { agentIdentity } from "../marks/agents.ts";
import { RunDot } from "../marks/run-dot.tsx";
import { sessionState } from "../session-state/session-state.ts";
import styles from "./provenance.module.css";

/**
 * Counted on the outcome's text alone; the fallback sentence is not cut.
 */
const MAX_OUTCOME = 120;

export interface IssueSessionRowProps {
  session: IssueRailSession;
  now: number;
  /** The agent's mark keeps to the quiet ink. */
  muted?: boolean;
}

/** A session that worked on the issue, and how that is known. */
export function IssueSessionRow({ session, now, muted = false }: IssueSessionRowProps) {
  // The host may supply no `LiveLine`; an active row then has only its live mark and no second
  // line.
  const { LiveLine } = useIssuesHost();
  // An empty `displayTitle` counts as missing, like null. With 2 commits and 5 mentions as
  // evidence only the commits are named; mentions appear when there are no commits.
  const { displayTitle, attributes, lastEventAt, outcome, linkKind, evidence } = session;
  const { agent } = attributes;
  const isActive = sessionState(session, now) === "active";
  return (
    <UiLink href={sessionHref(session)} className={styles.session}>
      <AgentAvatar agent={agent} muted={muted} />
      <span className={styles.title}>
        {displayTitle || `${agent ? agentIdentity(agent).name : "Agent"} session`}
      </span>
      {isActive ? (
        <span className={styles.live}>
          <RunDot tone="run" live /> live
        </span>
      ) : (
        <time title={lastEventAt ? absoluteTime(lastEventAt) : undefined}>
          {timeAgo(lastEventAt ?? "", now)}
        </time>
      )}
      {isActive && LiveLine && (
        <span className={styles.line}>
          <LiveLine sessionId={session.sessionId} />
        </span>
      )}
      {!isActive && (
        <span className={styles.line}>
          {outcome ? truncate(outcome, MAX_OUTCOME) : "Left open: nothing concluded it"}
        </span>
      )}
      {linkKind === "inferred" && (
        <span className={styles.line}>
          Inferred link ·{" "}
          {evidence.commits > 0
            ? plural(evidence.commits, "commit")
            : plural(evidence.mentions, "mention")}
        </span>
      )}
    </UiLink>
  );
}
