import type { SessionFolders } from "@quillmere/changes/session-paths.ts";
import type { ActivityView } from "@quillmere/schema/activity.ts";
import { type ReactNode, useCallback, useMemo, useState } from "react";
import { SectionTabs } from "../../controls/section-tabs.tsx";
import { DiffPanel } from "../../diff/diff-panel.tsx";
import { FullDiffOpener } from "../../diff/full-diff.tsx";
import type { FileTarget } from "../../session/changes/open-files.ts";
import { SessionFoldersContext, SessionRootContext } from "../../session/context.tsx";
import {
  type ForkAgent,
  ForkDialog,
  type ForkSession,
  ForkSessionButton,
} from "../../session/fork-dialog.tsx";
import { readRailOpen, writeRailOpen } from "../../session/rail-open.ts";
import type { SessionPerson } from "../../session/session-page-header.tsx";
import type { SessionRename } from "../../session/session-title.tsx";
import type { RunState } from "../../session-state/run-state.ts";
import { type ConversationViewModel, viewDuring } from "../fold/view.ts";
import type { AnswerPermission } from "../rows/answers.ts";
import type { SteeringFacts } from "../rows/conversation-delivery.ts";
import type { MessageTarget, ReachFacts } from "../steering/composer-target.ts";
import type { ComposerExtras, SteeringComposerProps } from "../steering/steering-composer.tsx";
import { useStops } from "../steering/use-stops.ts";
import {
  ConversationThread,
  type ThreadReading,
  type ThreadSpeakers,
} from "./conversation-thread.tsx";
import styles from "./conversation-view.module.css";
import type { NeverStartedFacts } from "./empty-conversation.tsx";
import { PageComposer } from "./page-composer.tsx";
import { PageHeader } from "./page-header.tsx";
import { SESSION_PAGE_VIEWS, STREAM_LABELS, type StreamState, VIEW_LABELS } from "./page-views.ts";
import { usePagePlace } from "./use-page-place.ts";

const TABS = SESSION_PAGE_VIEWS.map((value) => ({ value, label: VIEW_LABELS[value] }));

/** What the host says of the page around the thread. */
interface SessionPageFacts {
  runState: RunState;
  pillLabel: string;
  starter?: SessionPerson | null;
  others?: readonly SessionPerson[];
  sharing?: ReactNode;
  more?: ReactNode;
  notes?: ReactNode;
  /** What the session changed, opened at the file whose link led there. */
  changes?: (openAt: FileTarget | undefined) => ReactNode;
  reach?: ReachFacts;
}

/** Whatever a host leaves out takes its control with it. */
export interface ConversationViewProps extends ThreadReading, ThreadSpeakers {
  view: ConversationViewModel;
  sessionId: string;
  page: SessionPageFacts;
  root?: string | null;
  /** Other checkouts of its repository that the session worked in. */
  otherFolders?: readonly string[];
  /** Why the last read failed. */
  error?: string;
  onSend: (text: string, target?: MessageTarget) => Promise<unknown>;
  /** Answers a question that no request carries. Left out, the answer is sent as a message. */
  onAnswerQuestion?: (text: string) => Promise<unknown>;
  onInterrupt?: SteeringComposerProps["onInterrupt"];
  onStop?: () => Promise<unknown>;
  onStopBackground?: (jobs: string[]) => Promise<unknown>;
  onAnswerPermission?: AnswerPermission;
  neverStarted?: NeverStartedFacts;
  emptyNote?: string;
  onOpenSession?: (sessionId: string) => void;
  /** Why nothing can be written, or null when it can. Left out, the view decides. */
  composerDisabled?: string | null;
  title?: string;
  renameTitle?: SessionRename;
  /** Stands above the thread and above the other parts of the page. */
  top?: (jump: (eventId: string) => void, showChanges: () => void) => ReactNode;
  composer?: ComposerExtras;
  activity?: ActivityView;
  steering?: SteeringFacts;
  focusEventId?: string | null;
  onFocused?: () => void;
  onFork?: ForkSession;
  forkAgents?: readonly ForkAgent[];
  /** The stamp of the agent that goes on with a fork unless one of those is named. */
  forkAgent?: string;
  rail?: (isOpen: boolean) => ReactNode;
  outcome?: (jump: (eventId: string) => void) => ReactNode;
}

/** A session's page: what was said and done, what waits for the person, and the way to steer. */
export function ConversationView(props: ConversationViewProps) {
  const { sessionId, page, root = null, agent, agentName, steering, activity, error } = props;
  const { loading, hasOlder, loadingOlder, onLoadOlder, history, loadSessionFiles } = props;
  const { meId, nameOf, humanName, machineName } = props;
  const { onSend, onAnswerQuestion = onSend, onAnswerPermission, onFork, rail } = props;
  const hearsAnswers = !page.reach?.isCopy && !page.reach?.isReader;
  const doing = activity?.status?.state;
  const view = useMemo(() => viewDuring(props.view, doing), [props.view, doing]);
  const folders = useFolders(root, props.otherFolders);
  const place = usePagePlace({
    view,
    history,
    focusEventId: props.focusEventId,
    onFocused: props.onFocused,
  });
  const { tab, showTab, showChanges, jump } = place;
  const [isRailOpen, setRailOpen] = useState(readRailOpen);
  const [fork, setFork] = useState<{ isOpen: boolean; atEventId?: string }>({ isOpen: false });
  const stops = useStops(props.onStop, props.onStopBackground);

  const isWorking = view.status === "working" || view.needsInput.length > 0;
  const isLive = isWorking || view.status === "background";
  const isOpening = loading === true && view.items.length === 0;
  const stream = streamState({ isLost: Boolean(error), isOpening, isLive });

  const forkFrom = useCallback((atEventId: string) => setFork({ isOpen: true, atEventId }), []);
  const toggleRail = () => {
    setRailOpen(!isRailOpen);
    writeRailOpen(!isRailOpen);
  };
  const reviewChanges = useCallback(() => showChanges(), [showChanges]);
  const top = props.top?.(jump, reviewChanges);

  return (
    <SessionRootContext value={root}>
      <FullDiffOpener onOpen={showChanges}>
        <div className={styles.page}>
          <PageHeader
            view={view}
            runState={page.runState}
            pillLabel={page.pillLabel}
            title={props.title ?? "Session"}
            rename={props.renameTitle}
            agent={agent}
            starter={page.starter}
            others={page.others}
            stops={stops}
            isConnected={!error}
            needsAnswer={page.reach?.isReader ? 0 : view.needsInput.length}
            lost={place.lost}
            onJumpToAnswer={place.jumpToAnswer}
            sharing={page.sharing}
            fork={onFork && <ForkSessionButton onOpen={() => setFork({ isOpen: true })} />}
            more={page.more}
            rail={rail && { open: isRailOpen, onToggle: toggleRail }}
            notes={page.notes}
          />
          <div className={styles.body}>
            <div className={styles.main}>
              <SectionTabs label="Session view" value={tab} tabs={TABS} onChange={showTab}>
                <span className={styles.stream} data-live={isLive && stream === "streaming"}>
                  {STREAM_LABELS[stream]}
                </span>
              </SectionTabs>
              <div className={styles.stage}>
                <div className={styles.thread} data-hidden={tab !== "conversation"}>
                  <SessionFoldersContext value={folders}>
                    <ConversationThread
                      ref={place.thread}
                      sessionId={sessionId}
                      view={view}
                      top={top}
                      isWorking={isWorking}
                      isShown={tab === "conversation"}
                      highlighted={place.flashed}
                      activity={activity}
                      steering={steering}
                      reading={{
                        loading,
                        hasOlder,
                        loadingOlder,
                        onLoadOlder,
                        history,
                        loadSessionFiles,
                      }}
                      speakers={{ agent, agentName, meId, nameOf, humanName, machineName }}
                      actions={{
                        onAnswerQuestion: hearsAnswers ? onAnswerQuestion : undefined,
                        onAnswerPermission,
                        onForkFrom: onFork && forkFrom,
                      }}
                      onReview={reviewChanges}
                      focus={place.focus}
                      empty={{
                        note: props.emptyNote,
                        neverStarted: props.neverStarted,
                        onOpenSession: props.onOpenSession,
                      }}
                    />
                  </SessionFoldersContext>
                </div>
                {tab !== "conversation" && (
                  <div className={styles.sheet}>
                    <div
                      className={styles.column}
                      data-wide={tab === "changes" && (rail && isRailOpen ? "beside" : true)}
                    >
                      {top}
                      {tab === "outcome" && props.outcome?.(jump)}
                      {tab === "changes" &&
                        (page.changes?.(place.openAt) ?? (
                          <DiffPanel
                            files={view.files}
                            selected={place.openAt?.path}
                            unrecorded={view.unrecorded}
                            onClose={() => showTab("conversation")}
                          />
                        ))}
                    </div>
                  </div>
                )}
              </div>
              <div className={styles.composer} data-wide={tab === "changes"}>
                <PageComposer
                  status={view.status}
                  isWorking={isWorking}
                  agent={agent}
                  agentName={agentName}
                  closedBecause={props.composerDisabled}
                  steering={steering}
                  reach={page.reach}
                  extras={props.composer}
                  onSend={onSend}
                  onInterrupt={props.onInterrupt}
                />
              </div>
            </div>
            {rail?.(isRailOpen)}
          </div>
          {onFork && (
            <ForkDialog
              atEventId={fork.atEventId}
              agent={props.forkAgent}
              captured={steering?.captured ?? false}
              open={fork.isOpen}
              onOpenChange={(isOpen) => setFork({ ...fork, isOpen })}
              fork={onFork}
              agents={props.forkAgents}
            />
          )}
        </div>
      </FullDiffOpener>
    </SessionRootContext>
  );
}

/** The same list while it says the same: rows are drawn by it. */
function useFolders(root: string | null, otherFolders: readonly string[] = []): SessionFolders {
  const others = otherFolders.join("\n");
  return useMemo(() => (others === "" ? null : [root, ...others.split("\n")]), [root, others]);
}

interface Connection {
  isLost: boolean;
  /** Nothing of the thread is here yet. */
  isOpening: boolean;
  isLive: boolean;
}

function streamState({ isLost, isOpening, isLive }: Connection): StreamState {
  if (isLost) return "reconnecting";
  if (isOpening) return "connecting";
  return isLive ? "streaming" : "replay";
}
