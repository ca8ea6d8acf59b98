import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import {
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { useNow } from "../../format/time.tsx";
import { useSessionFolders } from "../../session/context.tsx";
import { useLiveDraft } from "../fold/live-draft.ts";
import { conversationDeliveries } from "../rows/conversation-delivery.ts";
import { ConversationRowView, type RowContext } from "../rows/conversation-row.tsx";
import type { ConversationViewProps, ThreadControls } from "./conversation-view.tsx";
import { EmptyConversation } from "./empty-conversation.tsx";
import { FollowButton } from "./follow-button.tsx";
import { ThreadList, type ThreadListHandle } from "./thread-list.tsx";
import { conversationRows } from "./thread-model.ts";
import { useEventFocus } from "./use-event-focus.ts";
import { useFollow } from "./use-follow.ts";
import { useKeptPlace } from "./use-kept-place.ts";

/** So many characters of a growing draft count as new content. */
const DRAFT_STEP = 80;

export interface ConversationThreadProps extends Omit<ConversationViewProps, "top"> {
  top: ReactNode;
  ref: Ref<ThreadControls>;
  isWorking: boolean;
  isShown: boolean;
  highlighted?: string;
  /** The event that the page was opened at is in view. */
  onFound: (id: string) => void;
  onLost: (isFurtherBack: boolean) => void;
  onReview: () => void;
  onForkFrom?: (eventId: string) => void;
}

/** The conversation itself, kept at its end while the person reads there. */
export function ConversationThread(props: ConversationThreadProps) {
  const { view, agent, loading = false, top, highlighted, history } = props;
  const { hasOlder = false, loadingOlder = false, onLoadOlder = nothing } = props;
  const isPast = history?.isPast === true;
  // What the agent does now stands after the newest part alone.
  const activity = isPast ? undefined : props.activity;
  const isWorking = props.isWorking && !isPast;
  const { items, needsInput, finalId, status } = view;
  const list = useRef<ThreadListHandle>(null);

  const newest = items.findLast((item) => item.kind === "message" && item.role === "assistant");
  const { shown: draft } = useLiveDraft(
    activity?.draft ?? undefined,
    newest?.kind === "message" ? newest : undefined,
  );
  const live = activity?.status ?? undefined;
  // A reply that outlasts the agent's status still has its time.
  const now = useNow();
  const draftAt = draft && new Date(now).toISOString();
  const rows = useMemo(
    () =>
      conversationRows({
        view,
        agent,
        isWorking,
        draft,
        draftAt,
        status: live,
        hasTop: Boolean(top),
      }),
    [view, agent, isWorking, draft, draftAt, live, Boolean(top)],
  );

  const first = rows.find(({ kind }) => kind !== "top");

  const draftVersion = draft ? 1 + Math.floor(draft.text.length / DRAFT_STEP) : 0;
  const controller = useFollow({
    // Edits, the closing line and the agent's status are rows without an item of their own.
    contentVersion: isPast ? 0 : rows.length * 1_000 + draftVersion,
    needsInput,
    list,
  });
  const { scrollRef, following, follow, reveal, jumpToNeedsInput } = controller;
  useKeptPlace({
    sessionId: props.sessionId,
    rows,
    newestId: items.at(-1)?.id,
    thread: controller,
    isSent: isPast || Boolean(props.focusEventId),
  });
  useImperativeHandle(props.ref, () => ({
    reveal,
    jumpToNeedsInput: () => void jumpToNeedsInput(),
  }));
  useEventFocus({
    sessionId: props.sessionId,
    eventId: props.focusEventId,
    items,
    loading,
    hasOlder,
    loadingOlder,
    loadOlder: onLoadOlder,
    history,
    onFound: (id) => {
      reveal(id);
      props.onFound(id);
    },
    onLost: props.onLost,
    onDone: props.onFocused,
  });

  const goToEnd = () => {
    history?.onGoToNewest();
    follow();
  };

  const context = useRowContext(props);
  const { steering, agentName = "the agent" } = props;
  const deliveries = useMemo(
    () => conversationDeliveries(items, steering, agentName),
    [items, steering, agentName],
  );
  const files = useSessionFiles(props);
  const summary = { items, files, ended: status === "ended", onReview: props.onReview };

  if (rows.every(({ kind }) => kind === "top")) {
    return (
      <>
        {top}
        <EmptyConversation
          status={status}
          loading={loading}
          note={props.emptyNote}
          neverStarted={props.neverStarted}
          onOpenSession={props.onOpenSession}
        />
      </>
    );
  }
  return (
    <>
      <ThreadList
        ref={list}
        label="Conversation"
        rows={rows}
        scroller={scrollRef}
        onNearStart={hasOlder && !loadingOlder ? onLoadOlder : undefined}
        onNearEnd={isPast && !loadingOlder ? history.onLoadNewer : undefined}
      >
        {(row) =>
          row.kind === "top" ? (
            top
          ) : (
            <ConversationRowView
              row={row}
              context={context}
              isFirst={row === first}
              highlight={row.id === highlighted}
              delivery={deliveries.get(row.id)}
              summary={row.kind === "summary" && finalId ? summary : undefined}
            />
          )
        }
      </ThreadList>
      {props.isShown && (isPast || !following) && (
        <FollowButton isWorking={props.isWorking} onFollow={goToEnd} />
      )}
    </>
  );
}

const nothing = () => {};

/** The same object while nothing of it changes: else every row would be drawn again. */
function useRowContext(props: ConversationThreadProps): RowContext {
  const root = useSessionFolders();
  const { agent, meId, humanName, nameOf, machineName } = props;
  const { onSend, onAnswerQuestion = onSend, onAnswerPermission, onForkFrom } = props;
  const writes = useRef({ onAnswerQuestion, onAnswerPermission });
  writes.current = { onAnswerQuestion, onAnswerPermission };
  const canAnswer = onAnswerPermission !== undefined;
  const isCopy = props.page.reach?.isCopy === true;
  return useMemo(
    () => ({
      root,
      agent,
      meId,
      humanName,
      nameOf,
      machineName,
      onForkFrom,
      onAnswerQuestion: isCopy ? undefined : (text) => writes.current.onAnswerQuestion(text),
      onAnswerPermission: canAnswer
        ? async (...answer) => writes.current.onAnswerPermission?.(...answer)
        : undefined,
    }),
    [root, agent, meId, humanName, nameOf, machineName, onForkFrom, canAnswer, isCopy],
  );
}

const NO_FILES: readonly FileSummary[] = [];

/** While older history is unread, the thread alone knows too little of what changed. */
function useSessionFiles(props: ConversationThreadProps): readonly FileSummary[] {
  const { sessionId, hasOlder, loadSessionFiles, view } = props;
  const [loaded, setLoaded] = useState<{ sessionId: string; files: readonly FileSummary[] }>();
  const isPartial = Boolean(hasOlder && loadSessionFiles);
  const isWanted = isPartial && view.finalId !== undefined;
  useEffect(() => {
    if (!isWanted) return;
    let isShown = true;
    loadSessionFiles?.().then(
      (files) => isShown && setLoaded({ sessionId, files }),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, [sessionId, isWanted]);
  if (!isPartial) return view.files;
  return loaded?.sessionId === sessionId ? loaded.files : NO_FILES;
}
