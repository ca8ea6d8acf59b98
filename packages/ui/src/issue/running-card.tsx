/*
 * Shows a card that links to the issue's active session, with a sentence on its state, and nothing
 * at all when no session is active. It keeps no state: the answer follows from `sessions` and
 * `now` at each render.
 */
import type { IssueRailSession } from "@quillmere/schema/procedures/issues.ts";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentAvatar } from "../marks/agent.tsx";
import { RunDot } from "../marks/run-dot.tsx";
import { sessionState, stateSentence } from "../session-state/session-state.ts";
import styles from "./running-card.module.css";

export interface RunningCardProps {
  sessions: readonly IssueRailSession[];
  now: number;
}

/** The session that works on the issue now, if one does. */
export function RunningCard({ sessions, now }: RunningCardProps) {
  // If several sessions are active, the first in the given order wins; the others are not
  // mentioned here.
  const running = sessions.find((session) => sessionState(session, now) === "active");
  if (!running) return null;
  return (
    <UiLink href={sessionHref(running)} className={styles.card}>
      <AgentAvatar agent={running.attributes.agent} size="default" />
      <span className={styles.words}>
        <span className={styles.state}>
          <RunDot tone="run" live /> Running
        </span>
        <span className={styles.sentence}>{stateSentence(running, now)}</span>
      </span>
      <span className={styles.open}>Open session</span>
    </UiLink>
  );
}
