import { PanelRight } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../controls/icon-button.tsx";
import { AgentBadge } from "../marks/agent.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import type { RunState } from "../session-state/run-state.ts";
import { RAIL_ID } from "./details-rail.tsx";
import { RunStateDot } from "./run-state-dot.tsx";
import styles from "./session-page-header.module.css";

const SHOWN_OTHERS = 3;

export interface SessionPerson {
  principalId?: string | null;
  kind?: string | null;
  name?: string | null;
}

export interface SessionPageHeaderProps {
  runState: RunState;
  pillLabel: string;
  /** More is still to be read: that nothing ended the session may not be so. */
  isReading?: boolean;
  /** What the run waits for, in place of the label. */
  wait?: { line: string; title: string };
  title: ReactNode;
  agent?: string | null;
  starter?: SessionPerson | null;
  others?: readonly SessionPerson[];
  presence?: ReactNode;
  controls?: ReactNode;
  sharing?: ReactNode;
  fork?: ReactNode;
  more?: ReactNode;
  /** Lines under the row. */
  notes?: ReactNode;
  rail?: { open: boolean; onToggle: () => void };
}

/** How a session stands, what it is called, who is in it, and what can be done with it. */
export function SessionPageHeader(props: SessionPageHeaderProps) {
  const {
    runState,
    pillLabel,
    isReading = false,
    wait,
    agent,
    starter,
    others = [],
    rail,
    notes,
  } = props;
  const toggle = rail?.open ? "Hide details" : "Show details";
  return (
    <header className={styles.header}>
      <div className={styles.row}>
        <span
          className={styles.pill}
          data-state={runState}
          data-unread={isReading && runState === "left-open"}
          title={wait?.title}
        >
          <RunStateDot state={runState} />
          <span>{wait?.line ?? pillLabel}</span>
        </span>
        {props.title}
        <div className={styles.group}>
          <AgentBadge agent={agent} />
          {starter && (
            <span className={styles.person}>
              <Avatar person={starter} />
              for {starter.name || "someone"}
            </span>
          )}
          {others.slice(0, SHOWN_OTHERS).map((person, place) => (
            <span key={person.principalId ?? place} className={styles.person}>
              <Avatar person={person} />
              {person.name || "someone"} <em>in session</em>
            </span>
          ))}
          {props.presence}
          <div className={styles.controls}>
            {props.controls}
            {props.sharing}
            {props.fork}
            {props.more}
            {rail && (
              <IconButton
                className={styles.toggle}
                label={toggle}
                open={rail.open}
                aria-controls={RAIL_ID}
                onClick={rail.onToggle}
              >
                <PanelRight size={15} />
              </IconButton>
            )}
          </div>
        </div>
      </div>
      {notes && <div className={styles.notes}>{notes}</div>}
    </header>
  );
}

function Avatar({ person: { kind, name, principalId } }: { person: SessionPerson }) {
  return <PrincipalAvatar kind={kind ?? "human"} name={name} principalId={principalId} size="sm" />;
}
