import { TurnFilesRecord } from "@quillmere/schema/turn-files.ts";
import { type ReactNode, useMemo } from "react";
import { textOf } from "../../live/fields.ts";
import { useConversationActions } from "./actions.ts";
import { InterruptRow, type InterruptRowProps } from "./interrupt-row.tsx";
import { MessageRow, type MessageRowProps } from "./message-row.tsx";
import { PermissionCard } from "./permission-card.tsx";
import { permissionStates } from "./permission-states.ts";
import { eventLabel, type MessagePayload, type TimelineEvent } from "./timeline-event.ts";
import { TimelineFrame, TimeStamp } from "./timeline-frame.tsx";
import styles from "./timeline-row.module.css";
import { TurnFilesRow } from "./turn-files-row.tsx";

export interface TimelineEventRowProps
  extends Omit<MessageRowProps, "message">,
    Omit<InterruptRowProps, "event"> {
  /** The session's agent. */
  agent?: string | null;
  /** Paths that the diffs of tool calls between two moments show. */
  shownByTools?: (startedAt: string, endedAt: string) => ReadonlySet<string>;
}

/** One event of a session as a row of its thread; some events have none. */
export function TimelineEventRow(props: TimelineEventRowProps) {
  const { event, highlight, agent, shownByTools } = props;
  const { type } = event;
  switch (type) {
    case "quillmere.session.message_posted":
      return <MessageRow {...props} message={messageOf(event)} />;
    case "quillmere.session.interrupted":
      return <InterruptRow {...props} />;
    case "quillmere.session.files_changed":
      return (
        <FilesRow event={event} highlight={highlight} agent={agent} shownByTools={shownByTools} />
      );
    case "quillmere.session.permission_requested":
      return <PermissionRow event={event} nameOf={props.nameOf} />;
    case "quillmere.session.created":
      return (
        <Fact event={event} highlight={highlight}>
          <TimeStamp at={event.occurredAt} />
          <span>{createdLine(event)}</span>
        </Fact>
      );
    case "quillmere.session.message_delivered":
    case "quillmere.session.permission_resolved":
    case "quillmere.session.run_mode_changed":
    case "quillmere.session.run_background":
      return null;
    default:
      return <Fact event={event}>{eventLabel(type)}</Fact>;
  }
}

type FilesRowProps = Pick<TimelineEventRowProps, "event" | "highlight" | "agent" | "shownByTools">;

function FilesRow({ event, highlight, agent, shownByTools }: FilesRowProps) {
  const record = useMemo(() => TurnFilesRecord.safeParse(event.payload).data, [event.payload]);
  if (!record) return null;
  const { startedAt = "", endedAt = "" } = record;
  return (
    <TimelineFrame eventId={event.id} highlight={highlight}>
      <TurnFilesRow
        eventId={event.id}
        record={record}
        agent={agent}
        shownByTools={shownByTools?.(startedAt, endedAt)}
      />
    </TimelineFrame>
  );
}

interface FactProps {
  event: TimelineEvent;
  highlight?: boolean;
  children: ReactNode;
}

function Fact({ event, highlight, children }: FactProps) {
  return (
    <TimelineFrame turn eventId={event.id} highlight={highlight}>
      <p className={styles.fact} data-faint="true">
        {children}
      </p>
    </TimelineFrame>
  );
}

function createdLine({ payload }: TimelineEvent): string {
  const [agent, title] = [textOf(payload.agent), textOf(payload.title)];
  return `Session started${agent ? ` with ${agent}` : ""}${title ? `: ${title}` : ""}`;
}

/** Questions and plans have cards of their own. */
function PermissionRow({ event, nameOf }: Pick<TimelineEventRowProps, "event" | "nameOf">) {
  const { permissions, answerPermission } = useConversationActions();
  const { requestId, questions, plan } = event.payload;
  if (typeof requestId !== "string" || Array.isArray(questions) || typeof plan === "string") {
    return null;
  }
  const item = permissions?.get(requestId) ?? permissionStates([event]).get(requestId);
  if (!item) return null;
  return (
    <TimelineFrame turn eventId={event.id}>
      <PermissionCard item={item} nameOf={nameOf} onAnswer={answerPermission} />
    </TimelineFrame>
  );
}

/** The backend's own record, whose fields a thread reads as they are. */
function messageOf({ payload }: TimelineEvent): MessagePayload {
  return payload;
}
