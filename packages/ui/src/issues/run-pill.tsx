import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { Pill } from "../controls/pill.tsx";
import { Spoken } from "../controls/spoken.tsx";
import { timeAgo } from "../format/time.tsx";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import { HoverCard } from "../menus/hover-card.tsx";
import { RUN_TONE, RunStateDot } from "../session/run-state-dot.tsx";
import type { IssueRun } from "../session-state/issue-run.ts";
import { issueSessionsHref, runLabel, runSentence } from "../session-state/issue-run-words.ts";
import { RUN_LABEL } from "../session-state/run-state.ts";
import { runStateOf } from "../session-state/session-state.ts";
import styles from "./run-pill.module.css";

const MAX_MARKS = 3;
const MAX_LINES = 8;
/** As long as a person's card takes. */
const OPEN_DELAY_MS = 1_000;

export interface RunSummaryProps {
  run: IssueRun;
  now: number;
  /** The agents' marks keep to the quiet ink. */
  muted?: boolean;
}

/** The agents that work on an issue, or how the last one ended. */
export function RunSummary({ run, now, muted }: RunSummaryProps) {
  const { state, session, sessions, running } = run;
  const marks = sessions.slice(0, Math.min(running, MAX_MARKS));
  const facts = running > 0 || sessions.length > 1;
  return (
    <Pill
      outlined
      tone={RUN_TONE[state]}
      facts={
        facts && (
          <>
            {marks.map(({ sessionId, attributes }) => (
              <AgentGlyph key={sessionId} agent={attributes.agent} muted={muted} />
            ))}
            {running === 1 && timeAgo(session.startedAt, now)}
            {running === 0 && `· ${sessions.length}`}
          </>
        )
      }
    >
      {runLabel(run)}
    </Pill>
  );
}

/** The same in a row: it leads to the sessions, and lists them for who rests on it. */
export function RunPill({ issueRef, ...summary }: RunSummaryProps & { issueRef: string }) {
  const { run, now } = summary;
  const sentence = runSentence(run, now);
  const href = issueSessionsHref(issueRef, run);
  const total = run.sessions.length;
  return (
    <HoverCard
      openDelay={OPEN_DELAY_MS}
      align="end"
      trigger={
        <UiLink
          href={href}
          tabIndex={-1}
          className={styles.link}
          onClick={(event) => event.stopPropagation()}
        >
          <RunSummary {...summary} />
          <Spoken>{sentence}</Spoken>
        </UiLink>
      }
    >
      <div className={styles.card}>
        <p className={styles.sentence}>
          <span className={styles.ref}>{issueRef}</span> · {sentence}
        </p>
        {run.sessions.slice(0, MAX_LINES).map((session) => (
          <SessionLine key={session.sessionId} session={session} now={now} />
        ))}
        {total > 1 && (
          <UiLink href={href} className={styles.all}>
            {total > MAX_LINES ? `All ${total} sessions` : "Open in Sessions"}
          </UiLink>
        )}
      </div>
    </HoverCard>
  );
}

function SessionLine({ session, now }: { session: SessionRow; now: number }) {
  const state = runStateOf(session, now);
  return (
    <UiLink href={sessionHref(session)} className={styles.line}>
      <AgentGlyph agent={session.attributes.agent} />
      <span className={styles.title}>{session.displayTitle ?? "Untitled session"}</span>
      <RunStateDot state={state} />
      <span className={styles.state} data-state={state}>
        {RUN_LABEL[state]}
      </span>
    </UiLink>
  );
}
