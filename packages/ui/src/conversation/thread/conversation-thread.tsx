import type { ActivityView } from "@quillmere/schema/activity.ts";
import { type ReactNode, type Ref, useImperativeHandle, useMemo, useRef, useState } from "react";
import { useTimeOf } from "../../format/time.tsx";
import { isSame } from "../../live/keep-rows.ts";
import { useSessionFolders } from "../../session/context.tsx";
import { useLiveDraft } from "../fold/live-draft.ts";
import type { ConversationViewModel } from "../fold/view.ts";
import { conversationDeliveries, type SteeringFacts } from "../rows/conversation-delivery.ts";
import { ConversationRowView, type RowContext } from "../rows/conversation-row.tsx";
import { EmptyConversation, type EmptyConversationProps } from "./empty-conversation.tsx";
import { FollowButton } from "./follow-button.tsx";
import { NewestWords } from "./newest-words.tsx";
import { ThreadList, type ThreadListHandle } from "./thread-list.tsx";
import { conversationRows } from "./thread-model.ts";
import { type EventFocus, type ThreadHistory, useEventFocus } from "./use-event-focus.ts";
import { useFollow } from "./use-follow.ts";
import { useKeptPlace } from "./use-kept-place.ts";
import { type FilesReading, useSessionFiles } from "./use-session-files.ts";

/** So many characters of a growing draft count as new content. */
const DRAFT_STEP = 80;

export interface ThreadControls {
  reveal(id: string): void;
  jumpToNeedsInput(): void;
}

/** How much of a session is read, and the ways to more of it. */
export interface ThreadReading extends FilesReading {
  loading?: boolean;
  loadingOlder?: boolean;
  onLoadOlder?: () => void;
  /** Left out, the thread only grows from its newest part. */
  history?: ThreadHistory;
}

/** Those who speak in a session, and what they are called. */
export interface ThreadSpeakers {
  agent?: string | null;
  agentName?: string;
  meId?: string | null;
  nameOf?: (principalId: string) => string | undefined;
  /** For whom the session runs. */
  humanName?: string | null;
  machineName?: (runtimeId: string) => string | undefined;
}

/** What can be done with single rows. */
type ThreadActions = Pick<
  RowContext,
  "asksInTerminal" | "answerer" | "onAnswerQuestion" | "onAnswerPermission" | "onForkFrom"
>;

export interface ConversationThreadProps {
  ref: Ref<ThreadControls>;
  sessionId: string;
  view: ConversationViewModel;
  /** Stands above the first row. */
  top: ReactNode;
  isWorking: boolean;
  isShown: boolean;
  highlighted?: string;
  activity?: ActivityView;
  steering?: SteeringFacts;
  reading: ThreadReading;
  speakers: ThreadSpeakers;
  actions: ThreadActions;
  onReview: () => void;
  /** The event that is brought into view once. */
  focus: Pick<EventFocus, "eventId" | "onFound" | "onLost" | "onDone">;
  /** All was to be selected, and the thread can't be shown whole. */
  onCut: () => void;
  /** What is said where there is no row. */
  empty: Pick<EmptyConversationProps, "note" | "neverStarted" | "onOpenSession">;
}

/** The conversation itself, kept at its end while the person reads there. */
export function ConversationThread(props: ConversationThreadProps) {
  const { sessionId, view, top, highlighted, steering, reading, speakers, focus } = props;
  const { loading = false, hasOlder = false, loadingOlder = false, history } = reading;
  const { onLoadOlder = nothing } = reading;
  const { agent, agentName = "the agent" } = speakers;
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
  const changedAt = useTimeOf(draft);
  const draftAt = draft && new Date(changedAt).toISOString();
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
    sessionId,
    rows,
    newestId: items.at(-1)?.id,
    thread: controller,
    isSent: isPast || Boolean(focus.eventId),
  });
  useImperativeHandle(props.ref, () => ({
    reveal,
    jumpToNeedsInput: () => void jumpToNeedsInput(),
  }));
  useEventFocus({
    ...focus,
    sessionId,
    items,
    loading,
    hasOlder,
    loadingOlder,
    loadOlder: onLoadOlder,
    history,
    onFound: (id) => {
      reveal(id);
      focus.onFound(id);
    },
  });

  const readAll = async () => {
    if (history && !(await history.onLoadWhole())) props.onCut();
  };
  const goToEnd = () => {
    history?.onGoToNewest();
    follow();
  };

  const context = useRowContext(speakers, props.actions);
  const deliveries = useMemo(
    () => conversationDeliveries(items, steering, agentName),
    [items, steering, agentName],
  );
  const files = useSessionFiles({
    ...reading,
    sessionId,
    view,
    isWanted: view.finalId !== undefined,
  });
  const summary = { items, files, ended: status === "ended", onReview: props.onReview };

  if (rows.every(({ kind }) => kind === "top")) {
    return <EmptyConversation {...props.empty} top={top} status={status} loading={loading} />;
  }
  return (
    <>
      {!isPast && <NewestWords items={items} />}
      <ThreadList
        ref={list}
        label="Conversation"
        rows={rows}
        scroller={scrollRef}
        onNearStart={hasOlder && !loadingOlder ? onLoadOlder : undefined}
        onNearEnd={isPast && !loadingOlder ? history.onLoadNewer : undefined}
        readAll={hasOlder || isPast ? readAll : undefined}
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
function useRowContext(speakers: ThreadSpeakers, actions: ThreadActions): RowContext {
  const root = useSessionFolders();
  const latest = useRef(actions);
  latest.current = actions;
  const [answers] = useState<Pick<RowContext, "onAnswerQuestion" | "onAnswerPermission">>(() => ({
    onAnswerQuestion: async (text) => latest.current.onAnswerQuestion?.(text),
    onAnswerPermission: async (...answer) => latest.current.onAnswerPermission?.(...answer),
  }));
  const context = {
    root,
    ...speakers,
    ...actions,
    onAnswerQuestion: actions.onAnswerQuestion && answers.onAnswerQuestion,
    onAnswerPermission: actions.onAnswerPermission && answers.onAnswerPermission,
  };
  const shared = useRef(context);
  if (!isSame(shared.current, context)) shared.current = context;
  return shared.current;
}
