import type { SessionFolders } from "@quillmere/changes/session-paths.ts";
import { type ReactNode, useMemo } from "react";
import { SessionFoldersContext } from "../../session/context.tsx";
import { type ConversationProps, isWorkingIn } from "./conversation-props.ts";
import { ConversationThread } from "./conversation-thread.tsx";
import type { ThreadPlace } from "./use-thread-place.ts";

export interface SessionThreadProps {
  conversation: ConversationProps;
  place: ThreadPlace;
  /** Stands above the first row. */
  top: ReactNode;
  isShown: boolean;
  /** Whether answers of this person reach the agent. */
  hearsAnswers: boolean;
  /** It asks in its person's own terminal, and hears answers only there. */
  asksInTerminal?: boolean;
  /** Whose answer the agent needs, if not the reader's. */
  answerer?: string;
  /** The host's own sentence for a thread without a row. */
  emptyNote?: string;
  onForkFrom?: (eventId: string) => void;
  onReview: () => void;
}

/** The thread of a session, with all that its host knows of it. */
export function SessionThread(props: SessionThreadProps) {
  const {
    conversation,
    place,
    hearsAnswers,
    asksInTerminal,
    answerer,
    emptyNote,
    onForkFrom,
    ...rest
  } = props;
  const { view, sessionId, root = null, otherFolders, activity, steering } = conversation;
  const { loading, hasOlder, loadingOlder, onLoadOlder, history, loadSessionFiles } = conversation;
  const { agent, agentName, meId, nameOf, humanName, machineName } = conversation;
  const { onSend, onAnswerQuestion = onSend, onAnswerPermission } = conversation;
  const { error, neverStarted, onOpenSession } = conversation;
  return (
    <SessionFoldersContext value={useFolders(root, otherFolders)}>
      <ConversationThread
        {...rest}
        ref={place.thread}
        sessionId={sessionId}
        view={view}
        isWorking={isWorkingIn(view)}
        highlighted={place.flashed}
        activity={activity}
        steering={steering}
        reading={{ loading, hasOlder, loadingOlder, onLoadOlder, history, loadSessionFiles }}
        speakers={{ agent, agentName, meId, nameOf, humanName, machineName }}
        actions={{
          asksInTerminal,
          answerer,
          onAnswerQuestion: hearsAnswers && !asksInTerminal ? onAnswerQuestion : undefined,
          onAnswerPermission,
          onForkFrom,
        }}
        focus={place.focus}
        onCut={place.tellCut}
        // A thread that could not be read may hold anything: the page says what is wrong.
        empty={{ note: error ? "" : emptyNote, neverStarted, onOpenSession }}
      />
    </SessionFoldersContext>
  );
}

/** The same list while it says the same: rows are drawn by it. */
function useFolders(root: string | null, otherFolders: readonly string[] = []): SessionFolders {
  const others = otherFolders.join("\n");
  return useMemo(() => (others === "" ? null : [root, ...others.split("\n")]), [root, others]);
}
