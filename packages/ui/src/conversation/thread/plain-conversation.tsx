import { sessionLineTotals } from "@quillmere/changes/file-summaries.ts";
import { FileDiff } from "lucide-react";
import { useCallback, useState } from "react";
import { SecondaryButton } from "../../controls/button.tsx";
import { Counts } from "../../diff/counts.tsx";
import { DiffPanel } from "../../diff/diff-panel.tsx";
import { FullDiffOpener } from "../../diff/full-diff.tsx";
import { useWidth } from "../../diff/use-width.ts";
import { useShellCommand } from "../../keyboard/shell-command.ts";
import { SessionHeader, type SessionHeaderProps } from "../../session/session-header.tsx";
import { useStops } from "../steering/use-stops.ts";
import type { ConversationProps } from "./conversation-props.ts";
import { HeaderAlerts } from "./header-alerts.tsx";
import { PageComposer } from "./page-composer.tsx";
import styles from "./plain-conversation.module.css";
import { SessionThread } from "./session-thread.tsx";
import { SidePanel } from "./side-panel.tsx";
import { useForkQuestion } from "./use-fork-question.tsx";
import { useSessionFiles } from "./use-session-files.ts";
import { useThreadPlace } from "./use-thread-place.ts";

/** What the row above the thread says of the session's run. */
export type RunFacts = Pick<
  SessionHeaderProps,
  "cwd" | "repo" | "worktree" | "mode" | "people" | "runStartedAt" | "runEndedAt"
>;

interface Changes {
  isOpen: boolean;
  /** The whole list of files is read once it is asked for. */
  wasOpened: boolean;
  path?: string;
}

/** A session without a page around it: one row, the thread, and what changed beside it. */
export function PlainConversation(session: ConversationProps & RunFacts) {
  const { view, sessionId, hasOlder, loadSessionFiles } = session;
  const [viewRef, viewWidth] = useWidth();
  const [changes, setChanges] = useState<Changes>({ isOpen: false, wasOpened: false });
  const showChanges = useCallback(
    (path?: string) => setChanges({ isOpen: true, wasOpened: true, path }),
    [],
  );
  const toggleChanges = () =>
    setChanges(({ isOpen, path }) => ({ isOpen: !isOpen, wasOpened: true, path }));
  useShellCommand("toggle-changes", toggleChanges);
  const reviewChanges = useCallback(() => showChanges(), [showChanges]);

  const place = useThreadPlace({ ...session, isShown: true, onShow: stay });
  const fork = useForkQuestion(session);
  const stops = useStops(session.onStop, session.onStopBackground);
  const isWanted = changes.wasOpened;
  const files = useSessionFiles({ sessionId, view, hasOlder, loadSessionFiles, isWanted });
  const newest = view.items.findLast(
    (item) => item.kind === "message" && item.role === "assistant",
  );
  return (
    <FullDiffOpener onOpen={showChanges}>
      <div ref={viewRef} className={styles.view}>
        <div className={styles.main}>
          <header className={styles.header}>
            <SessionHeader
              {...session}
              title={session.title ?? "Session"}
              rename={session.renameTitle}
              cwd={session.cwd ?? session.root}
              status={view.status}
              starting={view.starting}
              needsAnswer={view.needsInput.length}
              onJumpToAnswer={place.jumpToAnswer}
              lastAgentAt={newest?.kind === "message" ? newest.at : undefined}
              background={view.background}
              onStop={stops.onStop}
              onStopBackground={stops.onStopBackground}
            />
            <HeaderAlerts stopError={stops.error} isConnected={!session.error} lost={place.lost} />
            {fork.button}
            {(files.length > 0 || (hasOlder && loadSessionFiles)) && (
              <SecondaryButton pressed={changes.isOpen} onClick={toggleChanges}>
                <FileDiff size={14} aria-hidden />
                <span className={styles.word}>Changes</span>
                <Counts counts={countsOf(files)} />
              </SecondaryButton>
            )}
          </header>
          <SessionThread
            conversation={session}
            place={place}
            top={session.top?.(place.jump, reviewChanges)}
            isShown
            hearsAnswers
            onForkFrom={fork.forkFrom}
            onReview={reviewChanges}
          />
          <div className={styles.composer}>
            <PageComposer session={session} />
          </div>
        </div>
        {changes.isOpen && (
          <SidePanel viewWidth={viewWidth}>
            <DiffPanel
              files={files}
              selected={changes.path}
              onSelect={showChanges}
              unrecorded={view.unrecorded}
              onClose={() => setChanges({ isOpen: false, wasOpened: true })}
            />
          </SidePanel>
        )}
        {fork.dialog}
      </div>
    </FullDiffOpener>
  );
}

/** The thread is always in sight. */
const stay = () => {};

function countsOf(files: Parameters<typeof sessionLineTotals>[0]) {
  const totals = sessionLineTotals(files);
  return totals.state === "unknown" ? undefined : totals;
}
