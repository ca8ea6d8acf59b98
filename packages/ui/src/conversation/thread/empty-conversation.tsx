import type { ReactNode } from "react";
import { PlainButton } from "../../controls/plain-button.tsx";
import type { ConversationStatus } from "../fold/view.ts";
import styles from "./empty-conversation.module.css";

const EMPTY: Record<ConversationStatus, string> = {
  needs_input: "The agent is ready for a message. Send one below to start or continue the work.",
  working: "The agent is starting. Its steps appear here as it works.",
  background:
    "The agent is waiting on work it started in the background. It picks up again when that finishes.",
  ended: "This session ended before anything was recorded.",
  idle: "Nothing has happened in this session yet.",
};

/** No agent ever ran in the session. */
export interface NeverStartedFacts {
  /** The session that did the work in its place. */
  workedIn?: { sessionId: string; title: string };
}

export interface EmptyConversationProps {
  /** Stands above. */
  top?: ReactNode;
  status: ConversationStatus;
  loading: boolean;
  /** The host's own sentence. */
  note?: string;
  neverStarted?: NeverStartedFacts;
  onOpenSession?: (sessionId: string) => void;
}

/** What stands in place of a thread without a row. */
export function EmptyConversation({ top, ...props }: EmptyConversationProps) {
  return (
    <div className={styles.page}>
      {top && <div className={styles.top}>{top}</div>}
      <EmptyWords {...props} />
    </div>
  );
}

function EmptyWords(props: Omit<EmptyConversationProps, "top">) {
  const { status, loading, note, neverStarted, onOpenSession } = props;
  if (!neverStarted || loading) {
    const line = loading ? "Loading the conversation" : EMPTY[status];
    return <p className={styles.empty}>{note ?? line}</p>;
  }
  const { workedIn } = neverStarted;
  return (
    <div className={styles.empty}>
      <h2>This session did not run.</h2>
      <p>
        It was created, but no agent ran in it and it has no messages, so there is nothing to show
        here.
      </p>
      {workedIn && (
        <p>
          The work for this issue is in{" "}
          {onOpenSession ? (
            <PlainButton onClick={() => onOpenSession(workedIn.sessionId)}>
              {workedIn.title}
            </PlainButton>
          ) : (
            workedIn.title
          )}
          .
        </p>
      )}
    </div>
  );
}
