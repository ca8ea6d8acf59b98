import type { SessionFolders } from "@quillmere/changes/session-paths.ts";
import { type ActivityView, backgroundWaitLine } from "@quillmere/schema/activity.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { slashMenuEntries } from "@quillmere/session-runtime/slash-menu.ts";
import { type ReactNode, useCallback, useMemo, useRef, useState } from "react";
import { SectionTabs } from "../../controls/section-tabs.tsx";
import { DiffPanel } from "../../diff/diff-panel.tsx";
import { FullDiffOpener } from "../../diff/full-diff.tsx";
import { useNow } from "../../format/time.tsx";
import { useShellCommand } from "../../keyboard/shell-command.ts";
import type { FileTarget } from "../../session/changes/open-files.ts";
import { SessionFoldersContext, SessionRootContext } from "../../session/context.tsx";
import {
  type ForkAgent,
  ForkDialog,
  type ForkSession,
  ForkSessionButton,
} from "../../session/fork-dialog.tsx";
import { readRailOpen, writeRailOpen } from "../../session/rail-open.ts";
import { backgroundTooltip, RunStopControls } from "../../session/run-stop-controls.tsx";
import { SessionPageHeader, type SessionPerson } from "../../session/session-page-header.tsx";
import { FixedTitle, type SessionRename, SessionTitle } from "../../session/session-title.tsx";
import type { RunState } from "../../session-state/run-state.ts";
import { type ConversationViewModel, viewDuring } from "../fold/view.ts";
import type { AnswerPermission } from "../rows/answers.ts";
import type { SteeringFacts } from "../rows/conversation-delivery.ts";
import type { MessageTarget, ReachFacts } from "../steering/composer-target.ts";
import {
  type ComposerExtras,
  SteeringComposer,
  type SteeringComposerProps,
} from "../steering/steering-composer.tsx";
import { useStops } from "../steering/use-stops.ts";
import { ConversationThread } from "./conversation-thread.tsx";
import styles from "./conversation-view.module.css";
import type { NeverStartedFacts } from "./empty-conversation.tsx";
import {
  SESSION_PAGE_VIEWS,
  type SessionPageView,
  STREAM_LABELS,
  type StreamState,
  VIEW_LABELS,
} from "./page-views.ts";
import { itemOfEvent, type ThreadHistory, useFlash } from "./use-event-focus.ts";

const TABS = SESSION_PAGE_VIEWS.map((value) => ({ value, label: VIEW_LABELS[value] }));

/** What the host says of the page around the thread. */
export interface SessionPageFacts {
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
export interface ConversationViewProps {
  view: ConversationViewModel;
  sessionId: string;
  page: SessionPageFacts;
  root?: string | null;
  /** Other checkouts of its repository that the session worked in. */
  otherFolders?: readonly string[];
  agent?: string | null;
  agentName?: string;
  meId?: string | null;
  nameOf?: (principalId: string) => string | undefined;
  /** For whom the session runs. */
  humanName?: string | null;
  loading?: boolean;
  hasOlder?: boolean;
  loadingOlder?: boolean;
  onLoadOlder?: () => void;
  /** Left out, the thread only grows from its newest part. */
  history?: ThreadHistory;
  /** The files of the whole session, also of history that is not read. */
  loadSessionFiles?: () => Promise<readonly FileSummary[]>;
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
  machineName?: (runtimeId: string) => string | undefined;
  composer?: ComposerExtras;
  activity?: ActivityView;
  steering?: SteeringFacts;
  focusEventId?: string | null;
  onFocused?: () => void;
  onFork?: ForkSession;
  forkAgents?: readonly ForkAgent[];
  rail?: (isOpen: boolean) => ReactNode;
  outcome?: (jump: (eventId: string) => void) => ReactNode;
}

const LOST_MS = 10_000;
const FURTHER_BACK = "That message is further back. Scroll up to find it.";
const NOT_HERE = "That message is not in this session.";

interface Place {
  tab: SessionPageView;
  openAt?: FileTarget;
}

/** A session's page: what was said and done, what waits for the person, and the way to steer. */
export function ConversationView(given: ConversationViewProps) {
  const doing = given.activity?.status?.state;
  const view = useMemo(() => viewDuring(given.view, doing), [given.view, doing]);
  const props = { ...given, view };
  const { page, agent, title = "Session", error, renameTitle, steering, rail, onFork } = props;
  const folders = useFolders(props);
  const [{ tab, openAt }, setPlace] = useState<Place>({ tab: "conversation" });
  const [isRailOpen, setRailOpen] = useState(readRailOpen);
  const [target, setTarget] = useState<MessageTarget>("agent");
  const [fork, setFork] = useState<{ isOpen: boolean; atEventId?: string }>({ isOpen: false });
  const [flashed, flash] = useFlash();
  /** What was clicked and is not in the part of the thread that is shown. */
  const [sought, setSought] = useState<string>();
  const [lost, tellLost] = useFlash(LOST_MS);
  const thread = useRef<ThreadControls>(null);
  const stops = useStops(props.onStop, props.onStopBackground);
  const now = useNow();

  const isWorking = view.status === "working" || view.needsInput.length > 0;
  const isLive = isWorking || view.status === "background";
  const jobs = view.status === "background" ? view.background?.jobs : undefined;
  const waitLine = jobs && backgroundWaitLine(jobs, now);
  const stream = streamState(props, isLive);

  const forkFrom = useCallback((atEventId: string) => setFork({ isOpen: true, atEventId }), []);
  const showTab = (shown: SessionPageView) => setPlace({ tab: shown });
  useShellCommand("toggle-changes", () => showTab(tab === "changes" ? "conversation" : "changes"));
  const jump = (id: string) => {
    showTab("conversation");
    const item = itemOfEvent(view.items, id);
    if (!item) return setSought(id);
    thread.current?.reveal(item.id);
    flash(item.id);
  };
  const jumpToAnswer = () => {
    const [first] = view.needsInput;
    // Whatever waits for an answer stands in the newest part.
    if (props.history?.isPast) props.history.onGoToNewest();
    else if (tab === "conversation") return thread.current?.jumpToNeedsInput();
    if (first !== undefined) jump(first);
  };
  const toggleRail = () => {
    setRailOpen(!isRailOpen);
    writeRailOpen(!isRailOpen);
  };
  const showChanges = useCallback(
    (path?: string) =>
      setPlace({ tab: "changes", openAt: path === undefined ? undefined : { path } }),
    [],
  );
  const reviewChanges = useCallback(() => showChanges(), [showChanges]);
  const top = props.top?.(jump, reviewChanges);

  return (
    <SessionRootContext value={props.root ?? null}>
      <FullDiffOpener onOpen={showChanges}>
        <div className={styles.page}>
          <SessionPageHeader
            runState={page.runState}
            pillLabel={view.starting ? "Starting" : page.pillLabel}
            wait={
              waitLine && jobs
                ? { line: waitLine, title: backgroundTooltip({ jobs }, now) }
                : undefined
            }
            title={
              renameTitle ? (
                <SessionTitle title={title} {...renameTitle} />
              ) : (
                <FixedTitle title={title} />
              )
            }
            agent={agent}
            starter={page.starter}
            others={page.others}
            controls={
              <>
                <RunStopControls
                  status={view.status}
                  needsAnswer={view.needsInput.length}
                  onJumpToAnswer={jumpToAnswer}
                  background={view.background}
                  onStop={stops.onStop}
                  onStopBackground={stops.onStopBackground}
                />
                {(stops.error || error) && (
                  <p role="alert" className={styles.alert} title={stops.error}>
                    {stops.error ?? "Lost the connection. Retrying."}
                  </p>
                )}
                {lost && (
                  <p role="alert" className={styles.alert} title={lost}>
                    {lost}
                  </p>
                )}
              </>
            }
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
                      {...props}
                      top={top}
                      ref={thread}
                      isWorking={isWorking}
                      isShown={tab === "conversation"}
                      highlighted={flashed}
                      onFound={flash}
                      onLost={(isFurtherBack) => tellLost(isFurtherBack ? FURTHER_BACK : NOT_HERE)}
                      focusEventId={sought ?? props.focusEventId}
                      onFocused={sought ? () => setSought(undefined) : props.onFocused}
                      onReview={reviewChanges}
                      onForkFrom={onFork && forkFrom}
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
                        (page.changes?.(openAt) ?? (
                          <DiffPanel
                            files={view.files}
                            selected={openAt?.path}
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
                  {...props}
                  isWorking={isWorking}
                  target={target}
                  onTarget={setTarget}
                />
              </div>
            </div>
            {rail?.(isRailOpen)}
          </div>
          {onFork && (
            <ForkDialog
              atEventId={fork.atEventId}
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
function useFolders({ root, otherFolders = [] }: ConversationViewProps): SessionFolders {
  const others = otherFolders.join("\n");
  return useMemo(() => (others === "" ? null : [root, ...others.split("\n")]), [root, others]);
}

function streamState(
  { error, loading, view }: ConversationViewProps,
  isLive: boolean,
): StreamState {
  if (error) return "reconnecting";
  if (loading && view.items.length === 0) return "connecting";
  return isLive ? "streaming" : "replay";
}

interface PageComposerProps extends ConversationViewProps {
  isWorking: boolean;
  target: MessageTarget;
  onTarget: (target: MessageTarget) => void;
}

function PageComposer(props: PageComposerProps) {
  const { view, agent, page, steering, composerDisabled, isWorking, target, onTarget } = props;
  const commands = useMemo(() => slashMenuEntries(agent), [agent]);
  const isDeaf = (view.status === "ended" || view.status === "idle") && !steering?.wakeOn;
  const reason =
    composerDisabled === undefined
      ? isDeaf && "Nothing is running this session, so a message would not reach the agent."
      : composerDisabled;
  return (
    <SteeringComposer
      working={isWorking}
      // The target line says what can be heard; the box itself stays open.
      disabledReason={(!page.reach && reason) || undefined}
      agentName={props.agentName}
      deliversAt={steering?.deliversAt}
      wakeOn={steering?.wakeOn}
      onSend={props.onSend}
      onInterrupt={props.onInterrupt}
      commands={commands}
      extras={props.composer}
      reach={page.reach && { facts: page.reach, target, onTarget }}
    />
  );
}

export interface ThreadControls {
  reveal(id: string): void;
  jumpToNeedsInput(): void;
}
