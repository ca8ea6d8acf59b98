import { STATUS_CATEGORY_LABEL } from "@quillmere/schema/issues.ts";
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { firstName, plural } from "@quillmere/schema/words.ts";
import { useEffect, useMemo, useState } from "react";
import { SecondaryLink } from "../controls/button-link.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { StatusIcon } from "../controls/status-icon.tsx";
import { absoluteTime, timeAgo, useNow } from "../format/time.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import { RUN_LABEL } from "../session-state/run-state.ts";
import { runStateOf } from "../session-state/session-state.ts";
import {
  AttentionRow,
  DeskGroup,
  DeskIssue,
  PastRow,
  RunningRow,
  SessionLink,
} from "./desk-rows.tsx";
import { DeskSection } from "./desk-section.tsx";
import { MutedMarks } from "./muted-marks.tsx";
import {
  ATTENTION_DAYS,
  activityStrip,
  type PersonDeskView,
  personDesk,
  summarySentence,
} from "./person.ts";
import styles from "./person-desk.module.css";
import { PersonRail } from "./person-rail.tsx";
import type { DeskSession } from "./shared-work.ts";

/** How often the page takes the time again. */
const TICK_MS = 15_000;
const ATTENTION_SHOWN = 4;
const SESSIONS_SHOWN = 8;
const CLOSED_SHOWN = 12;

export interface PersonDeskProps {
  principalId: string;
  name: string;
  kind: Principal["kind"];
  isMe: boolean;
  lastActiveAt: string | null;
  /** In the whole workspace, where it is known. */
  sessionCount: number | null;
  /** All that the reader may see. */
  issues: readonly IssueRow[];
  sessions: readonly DeskSession[];
  /** There are no older sessions than these. */
  hasAllSessions: boolean;
  /** When the first frame is drawn, on a server too. Without it the page begins with its own time. */
  initialNow?: number;
  /** Agents' marks keep to the quiet ink. */
  muteAgentMarks?: boolean;
  now?: () => number;
}

/** What one person works on, for who wants to know without asking. */
export function PersonDesk(props: PersonDeskProps) {
  const { principalId, name, kind, isMe, lastActiveAt, issues, sessions, hasAllSessions } = props;
  const ticks = useNow(props.now, TICK_MS);
  const [firstNow, setFirstNow] = useState(props.initialNow);
  useEffect(() => setFirstNow(undefined), []);
  const now = firstNow ?? ticks;
  const desk = useMemo(
    () => personDesk(principalId, issues, sessions, now),
    [principalId, issues, sessions, now],
  );
  const role = kind === "agent" ? "Agent" : "Member";
  return (
    <MutedMarks value={props.muteAgentMarks ?? false}>
      <div className={styles.page}>
        <div className={styles.columns}>
          <div className={styles.main}>
            <div className={styles.column}>
              <header className={styles.who}>
                <PrincipalAvatar kind={kind} name={name} size="lg" />
                <div>
                  <h2>{name}</h2>
                  <p>
                    {role}
                    {isMe && " · You"} ·{" "}
                    {lastActiveAt ? (
                      <span title={absoluteTime(lastActiveAt)}>
                        active {timeAgo(lastActiveAt, now)}
                      </span>
                    ) : (
                      "no activity yet"
                    )}
                  </p>
                </div>
              </header>
              <p className={styles.summary}>{summarySentence(desk)}</p>
              <RunningNow desk={desk} name={firstName(name)} now={now} />
              {desk.attention.length > 0 && (
                <DeskSection
                  title="Needs a look"
                  count={desk.attention.length}
                  shown={ATTENTION_SHOWN}
                  foot={`Failed or left-open runs from the last ${ATTENTION_DAYS} days, and in-flight issues with no update or session in ${ATTENTION_DAYS}.`}
                >
                  {desk.attention.map((item) => (
                    <AttentionRow key={item.key} item={item} now={now} />
                  ))}
                </DeskSection>
              )}
              <Assigned desk={desk} name={firstName(name)} sessions={sessions} now={now} />
              <RecentSessions desk={desk} person={kind === "agent" ? undefined : name} now={now} />
            </div>
          </div>
          <PersonRail
            desk={desk}
            role={role}
            strip={
              firstNow === undefined
                ? activityStrip(desk.sessions, sessions, hasAllSessions, now)
                : undefined
            }
            sessionCount={props.sessionCount ?? desk.sessions.length}
            lastActiveAt={lastActiveAt}
            now={now}
          />
        </div>
      </div>
    </MutedMarks>
  );
}

interface SectionProps {
  desk: PersonDeskView;
  now: number;
}

function RunningNow({ desk, name, now }: SectionProps & { name: string }) {
  const { running, lastSession } = desk;
  return (
    <DeskSection
      title="Running now"
      count={running.length}
      empty={
        <>
          No agent is running for {name}.
          {lastSession && <LastSession session={lastSession} now={now} />}
        </>
      }
    >
      {running.map((session) => (
        <RunningRow key={session.entityId} session={session} now={now} />
      ))}
    </DeskSection>
  );
}

function LastSession({ session, now }: { session: DeskSession; now: number }) {
  const state = runStateOf(session, now);
  const { startedAt, lastEventAt } = session;
  return (
    <>
      {" Last session: "}
      <SessionLink session={session} />
      {state === "never-started"
        ? `, created ${timeAgo(startedAt, now)}. No agent ran in it.`
        : `, ${RUN_LABEL[state].toLowerCase()} ${timeAgo(lastEventAt ?? startedAt, now)}.`}
    </>
  );
}

function Assigned(props: SectionProps & { name: string; sessions: readonly DeskSession[] }) {
  const { desk, name, sessions, now } = props;
  const { open, openCount, closed } = desk;
  const [shown, show] = useState<"open" | "closed">("open");
  const lineOf = (issue: IssueRow) => (
    <DeskIssue key={issue.entityId} issue={issue} sessions={sessions} now={now} />
  );
  const choice = openCount + closed.length > 0 && (
    <Segmented
      label="Which issues"
      value={shown}
      options={[
        { value: "open", label: "Open", count: openCount },
        { value: "closed", label: "Closed", count: closed.length },
      ]}
      onChange={show}
    />
  );
  if (shown === "closed") {
    return (
      <DeskSection
        key="closed"
        title={`Assigned to ${name}`}
        action={choice}
        shown={CLOSED_SHOWN}
        empty={`Nothing assigned to ${name} has closed yet.`}
      >
        {closed.map(lineOf)}
      </DeskSection>
    );
  }
  const closedNote =
    closed.length > 0 ? ` ${plural(closed.length, "closed issue")} under Closed.` : "";
  return (
    <DeskSection
      key="open"
      title={`Assigned to ${name}`}
      action={choice}
      empty={`Nothing open is assigned to ${name}.${closedNote}`}
    >
      {open.flatMap(({ category, issues }) => [
        <DeskGroup key={category} mark={<StatusIcon category={category} />}>
          {STATUS_CATEGORY_LABEL[category]}
          <span>{issues.length}</span>
        </DeskGroup>,
        ...issues.map(lineOf),
      ])}
    </DeskSection>
  );
}

/** `person` is left out for an agent, whose sessions the list cannot be narrowed to. */
function RecentSessions({ desk, person, now }: SectionProps & { person?: string }) {
  const past = desk.sessions.filter((session) => runStateOf(session, now) !== "running");
  return (
    <DeskSection
      title="Recent sessions"
      count={past.length}
      shown={SESSIONS_SHOWN}
      action={
        person &&
        past.length > 0 && (
          <SecondaryLink size="small" href={`/sessions?person=${encodeURIComponent(person)}`}>
            Open in Sessions
          </SecondaryLink>
        )
      }
      empty={
        desk.running.length > 0
          ? "Nothing finished yet. The sessions above are still running."
          : "No sessions in this workspace yet. Sessions this person starts or joins appear here with what came of them."
      }
    >
      {past.map((session) => (
        <PastRow key={session.entityId} session={session} now={now} />
      ))}
    </DeskSection>
  );
}
