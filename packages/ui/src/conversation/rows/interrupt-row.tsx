import { useState } from "react";
import { SecondaryButton } from "../../controls/button.tsx";
import { textOf } from "../../live/fields.ts";
import type { TimelineEvent } from "./timeline-event.ts";
import { TimelineFrame, TimeStamp } from "./timeline-frame.tsx";
import styles from "./timeline-row.module.css";

export interface InterruptRowProps {
  event: TimelineEvent;
  /** The thread begins with it. */
  first?: boolean;
  authorName?: string;
  mePrincipalId?: string | null;
  nameOf?: (principalId: string) => string | undefined;
  /** Another event of the session. */
  resolveEvent?: (eventId: string) => TimelineEvent | undefined;
  /** Runs the cancelled request again. Answers why not. */
  onRerun?: (interruptId: string) => Promise<string | undefined>;
}

/** Somebody cut the agent's turn. Who had asked for it may ask again. */
export function InterruptRow(props: InterruptRowProps) {
  const { event, authorName, mePrincipalId, nameOf, resolveEvent, onRerun } = props;
  const [state, setState] = useState<{ is: "idle" | "busy" | "done"; refusal?: string }>({
    is: "idle",
  });
  const turnRequestedBy = textOf(event.payload.turnRequestedBy);
  const requestId = textOf(event.payload.turnRequestEventId);
  const reason = textOf(event.payload.reason);
  const asked =
    requestId && (resolveEvent?.(requestId)?.actorPrincipalId ?? event.actorPrincipalId);
  const requester = turnRequestedBy ?? asked;
  const requesterName = turnRequestedBy && (nameOf?.(turnRequestedBy) ?? "a teammate");
  const canRerun = onRerun && requestId && requester && requester === mePrincipalId;

  const rerun = async () => {
    setState({ is: "busy" });
    const refusal = await onRerun?.(event.id);
    setState(refusal ? { is: "idle", refusal } : { is: "done" });
  };

  return (
    <TimelineFrame turn first={props.first} eventId={event.id}>
      <div className={styles.fact} data-tone="wait">
        <TimeStamp at={event.occurredAt} />
        <span>
          {authorName || "Someone"} interrupted
          {requesterName && ` ${requesterName}'s request`}
          {reason && `: ${reason}`}
        </span>
        {canRerun && state.is !== "done" && (
          <SecondaryButton size="small" disabled={state.is === "busy"} onClick={() => void rerun()}>
            {state.is === "busy" ? "Re-running" : "Re-run that request"}
          </SecondaryButton>
        )}
        {state.refusal && (
          <p role="alert" className={styles.refusal}>
            {state.refusal}
          </p>
        )}
      </div>
    </TimelineFrame>
  );
}
