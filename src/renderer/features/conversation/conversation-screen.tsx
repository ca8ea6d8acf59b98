import { ASSISTANT_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import { sessionRepository } from "@quillmere/schema/repository.ts";
import { continuedOnLine } from "@quillmere/schema/session-ending.ts";
import { AttachmentLoaderContext } from "@quillmere/ui/composer/message-attachments.tsx";
import { QuietButton } from "@quillmere/ui/controls/button.tsx";
import { isRefusal } from "@quillmere/ui/conversation/fold/source.ts";
import { useConversation } from "@quillmere/ui/conversation/fold/use-conversation.ts";
import type {
  ConversationStatus,
  ConversationViewModel,
} from "@quillmere/ui/conversation/fold/view.ts";
import type {
  MessageTarget,
  ReachFacts,
} from "@quillmere/ui/conversation/steering/composer-target.ts";
import { ConversationView } from "@quillmere/ui/conversation/thread/conversation-view.tsx";
import { hurdleOf } from "@quillmere/ui/errors/failure.ts";
import { duration, useNow } from "@quillmere/ui/format/time.tsx";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { agentIdentity } from "@quillmere/ui/marks/agents.ts";
import { ChangesClientProvider } from "@quillmere/ui/session/changes/changes-client.ts";
import { SessionChanges } from "@quillmere/ui/session/changes/session-changes.tsx";
import { SessionLinkContext } from "@quillmere/ui/session/context.tsx";
import { SessionDetailsRail } from "@quillmere/ui/session/details-rail.tsx";
import { FORK_INTO_AGENTS } from "@quillmere/ui/session/fork-dialog.tsx";
import { OpeningLine } from "@quillmere/ui/session/opening-line.tsx";
import { digestFromDetail } from "@quillmere/ui/session/session-digest.ts";
import { runStoppedLine, sessionGoal } from "@quillmere/ui/session/session-goal.ts";
import { sessionName } from "@quillmere/ui/session/session-name.ts";
import { SessionOutcome, SessionProduced } from "@quillmere/ui/session/session-produced.tsx";
import { RUN_LABEL, type RunState } from "@quillmere/ui/session-state/run-state.ts";
import { runStateOf, stateSentence } from "@quillmere/ui/session-state/session-state.ts";
import { WhyOpener } from "@quillmere/ui/why/why-opener.tsx";
import { useCallback, useMemo, useState } from "react";
import { useComposerHost } from "../../lib/composer-host.ts";
import { quietly } from "../../lib/quietly.ts";
import { useSharedSessionsController } from "../../lib/sessions.ts";
import { useWhyHost } from "../../lib/why-host.ts";
import {
  useApi,
  useBridge,
  useNavigate,
  useRoute,
  useShell,
  useTabTitle,
} from "../../shell/shell-context.ts";
import { useSessionActivity } from "./activity-stream.ts";
import { changesClient } from "./changes-client.ts";
import styles from "./conversation-screen.module.css";
import { LeadToAssistant } from "./lead-to-assistant.tsx";
import { SessionMoreMenu } from "./session-more-menu.tsx";
import { useSessionLinks, useSessionSide } from "./session-side.tsx";
import { sessionSource, steer, steerError } from "./steering.ts";
import { useFork } from "./use-fork.ts";
import { useJoinSession } from "./use-join-session.ts";
import { useMachineNames, useNames } from "./use-names.ts";
import { useReloadAfter } from "./use-reload-after.ts";
import { useSessionInvites } from "./use-session-invites.ts";
import { useWaitsForYes } from "./use-waits-for-yes.ts";

const RUNNING_PACE_MS = 30_000;
/** A backend that does not answer is asked again; only when that lasts, the person is told. */
const RETRY_MS = 1_000;
const QUIET_FAILURES = 4;

/** A session's page, found by the id in its address. */
export default function ConversationScreen() {
  const route = useRoute();
  const api = useApi();
  const id = route.kind === "session" ? route.id : "";
  const head = useScreenData(
    id ? () => api.query("terminal.resolveSession", { idOrPrefix: id }) : undefined,
    `session-head:${id}`,
    { pace: ({ error }) => (error && !isRefusal(error) ? RETRY_MS : undefined) },
  );
  const openWhy = useWhyHost();
  if (head.data?.agent === ASSISTANT_AGENT) {
    return <LeadToAssistant conversation={head.data.sessionId} />;
  }
  if (head.data) {
    return (
      <WhyOpener onOpen={openWhy}>
        <OpenSession key={head.data.sessionId} head={head.data} reloadHead={head.reload} />
      </WhyOpener>
    );
  }
  const { error, failures } = head.reading;
  const isShown = error && (isRefusal(error) || failures > QUIET_FAILURES);
  const line = isShown ? steerError(error, "open") : "Opening the session";
  return <OpeningLine>{hurdleOf(error) ?? line}</OpeningLine>;
}

interface OpenSessionProps {
  head: SessionHead;
  reloadHead: () => Promise<void>;
}

function OpenSession({ head, reloadHead }: OpenSessionProps) {
  const { sessionId } = head;
  const api = useApi();
  const bridge = useBridge();
  const shell = useShell();
  const route = useRoute();
  const navigate = useNavigate();
  const now = useNow();
  const composer = useComposerHost(sessionId);

  const source = useMemo(() => sessionSource(api, sessionId), [api, sessionId]);
  const thread = useConversation({
    key: `${shell.generation}:${sessionId}`,
    source,
    agent: head.agent ?? undefined,
    root: head.cwd ?? undefined,
    otherFolders: head.otherFolders,
  });
  const { state, view, loading, live, refresh } = thread;
  const { data: me } = useScreenData(() => api.query("terminal.me"), "me");
  const nameOf = useNames(api, view.items, me?.id);
  const machineName = useMachineNames(api);
  const activity = useSessionActivity(api, bridge.api.stream, sessionId);
  const { facts, changes, changesReadAt, reloadFacts } = useSessionFacts(head, view, loading);
  // Whether a message would wake the agent shows only once its run is over.
  useReloadAfter(view.status, reloadHead);
  const readChanges = useMemo(() => changesClient(api), [api]);
  const session = facts?.session;
  const linkToSession = useSessionLinks();
  const hearsMidTurn = head.kind === "native" || session?.waitsFor === "next_tool_call";
  const side = useSessionSide(head, {
    status: view.status,
    loading,
    meId: me?.id,
    onAttached: reloadFacts,
    hearsNow: view.status === "working" && hearsMidTurn,
  });

  const [givenTitle, setGivenTitle] = useState<string>();
  const attributes = facts ? session?.attributes : { name: head.name };
  const titleNow = sessionName(attributes, facts?.distillate, head.title);
  const automatic = sessionName(undefined, facts?.distillate, head.title);
  const title = givenTitle ?? titleNow;
  useTabTitle({ title, agent: head.agent ?? undefined });

  const writes = useMemo(() => steer(api, sessionId), [api, sessionId]);
  const { refresh: refreshSessions } = useSharedSessionsController();
  /** The thread and the lists show what a write did as soon as they can, also when it was refused. */
  const act = useCallback(
    async <Answer,>(write: Promise<Answer>, action: Parameters<typeof steerError>[1]) => {
      try {
        return await write;
      } catch (cause) {
        throw new Error(steerError(cause, action), { cause });
      } finally {
        refresh();
        void refreshSessions();
      }
    },
    [refresh, refreshSessions],
  );

  const agent = state.agent ?? head.agent;
  const isNative = head.kind === "native";
  const record = session && { ...session, neverStarted: facts.neverStarted };
  const runState = runStateShown(view.status, record && runStateOf(record, now));
  // A run that was asked for takes the messages that wait when it starts.
  const isReached = isNative && (live || view.starting);
  const reach = isReached ? "queue" : (session?.reach ?? head.reach);
  const reachFacts: ReachFacts = {
    sessionKind: head.kind,
    agentName: agentIdentity(agent).name,
    reach,
    steerable: session?.steerable === true,
    terminal: session?.terminal === true,
    isCopy: head.isCopy,
    waitsFor: session?.waitsFor,
    wakeOn: reach === "none" ? head.wakeOn : undefined,
    ownerName: head.startedBy,
  };
  const participants = session?.participants ?? [];
  const starter = participants.find(({ role }) => role === "starter");
  const starterName = starter?.name ?? head.startedBy;
  const invites = useSessionInvites(sessionId, title);
  const onJoin = useJoinSession(sessionId, { meId: me?.id, starterId: starter?.principalId });
  const fork = useFork(sessionId);
  const openSession = (id: string) => navigate({ kind: "session", id });

  const resolve = (eventId: string) => {
    const item = view.items.find(({ id }) => id === eventId);
    return item?.kind === "message" ? item.text : undefined;
  };
  const goal = session && sessionGoal({ ...session.attributes });
  const stopped = runStoppedLine(session?.run);
  const { mode } = state.run;
  const waitsForYes = useWaitsForYes(sessionId, view.starting);

  return (
    <SessionLinkContext value={linkToSession}>
      <AttachmentLoaderContext value={composer.loadImage}>
        <ConversationView
          view={view}
          sessionId={sessionId}
          root={state.root ?? head.cwd}
          otherFolders={state.otherFolders}
          agent={agent}
          agentName={reachFacts.agentName}
          meId={me?.id}
          nameOf={nameOf}
          machineName={machineName}
          humanName={head.startedBy}
          loading={loading}
          error={thread.error}
          hasOlder={thread.hasOlder}
          loadingOlder={thread.loadingOlder}
          onLoadOlder={() => void thread.loadOlder()}
          history={thread.history}
          loadSessionFiles={async () =>
            (await api.query("sessions.changes", { sessionId, view: "turns" })).files
          }
          onSend={(text, target?: MessageTarget) =>
            invites.isInvite(text) ? invites.invite(text) : act(writes.send(text, target), "send")
          }
          onInterrupt={
            isNative ? (confirmed) => act(writes.interrupt(confirmed), "interrupt") : undefined
          }
          onStop={isNative ? () => act(writes.stop(), "stop") : undefined}
          onStopBackground={
            isNative ? (jobs) => act(writes.stopBackground(jobs), "stop_jobs") : undefined
          }
          onAnswerPermission={(...answer) => act(writes.answerPermission(...answer), "answer")}
          neverStarted={
            facts?.neverStarted
              ? {
                  workedIn: facts.workedIn
                    ? {
                        sessionId: facts.workedIn.sessionId,
                        title: facts.workedIn.title ?? "the session that did the work",
                      }
                    : undefined,
                }
              : undefined
          }
          onOpenSession={openSession}
          title={title}
          renameTitle={{
            named: givenTitle ? givenTitle !== automatic : Boolean(attributes?.name?.trim()),
            automatic,
            draftKey: `session-name:${sessionId}`,
            rename: (name) => api.mutate("sessions.rename", { sessionId, name }),
            onRenamed: setGivenTitle,
          }}
          composer={{
            attach: composer.attach,
            dictation: composer.dictation,
            harness: head.agent ?? undefined,
            draftKey: `session:${sessionId}`,
          }}
          activity={activity}
          steering={{
            captured: !isNative,
            terminal: session?.terminal === true,
            waitsFor: session?.waitsFor,
            deliversAt: thread.deliversAt,
            ownerName: head.startedBy,
            wakeOn: head.reach === "none" && !live ? head.wakeOn : undefined,
          }}
          focusEventId={route.kind === "session" ? route.event : undefined}
          onFocused={() => navigate({ kind: "session", id: head.sessionId }, { replace: true })}
          onFork={fork}
          forkAgents={FORK_INTO_AGENTS}
          page={{
            runState,
            pillLabel: continuedOnLine({ ...session?.attributes }) ?? RUN_LABEL[runState],
            starter: starterName
              ? { name: starterName, kind: starter?.kind, principalId: starter?.principalId }
              : null,
            others: participants
              .filter((person) => person !== starter)
              .map((person) => ({ ...person, name: person.name ?? nameOf(person.principalId) })),
            reach: reachFacts,
            sharing: side.sharing,
            more: (
              <SessionMoreMenu
                sessionId={sessionId}
                onJoin={onJoin}
                branch={state.run.worktree?.branch}
              />
            ),
            changes: (openAt) => (
              <ChangesClientProvider value={readChanges}>
                <SessionChanges
                  sessionId={sessionId}
                  refreshKey={changesReadAt + view.files.length}
                  openAt={openAt}
                />
              </ChangesClientProvider>
            ),
            notes: (goal || mode || stopped || invites.note || waitsForYes || thread.hurdle) && (
              <>
                {thread.hurdle && (
                  <p role="status" className={styles.failed}>
                    {thread.hurdle}
                  </p>
                )}
                {waitsForYes && (
                  <p role="status" className={styles.note}>
                    This run waits for your approval on this machine.{" "}
                    <QuietButton
                      size="small"
                      onClick={() => quietly(bridge.runtime.askAgain(sessionId))}
                    >
                      Review it
                    </QuietButton>
                  </p>
                )}
                {goal && <p>{goal}</p>}
                {mode && (
                  <p className={mode.fallback && styles.strong}>
                    {mode.fallback ?? modeNote(mode)}
                  </p>
                )}
                {stopped && (
                  <p role="status" className={styles.failed}>
                    {stopped}
                  </p>
                )}
                {invites.note && (
                  <p role="status" className={styles.note}>
                    {invites.note}
                  </p>
                )}
              </>
            ),
          }}
          top={(jump, showChanges) =>
            facts && (
              <SessionProduced
                digest={digestFromDetail(facts, changes)}
                live={runState === "running"}
                resolve={resolve}
                onJump={jump}
                onOpenIssue={({ entityId, url }) => {
                  if (entityId) navigate.open({ kind: "issue", id: entityId });
                  else if (url) quietly(bridge.openExternal(url));
                }}
                onOpenUrl={(url) => quietly(bridge.openExternal(url))}
                onOpenFiles={showChanges}
              />
            )
          }
          outcome={(jump) => (
            <SessionOutcome
              distillate={facts?.distillate}
              fallbackText={facts?.lastMessage?.text}
              memories={facts?.decisions ?? []}
              resolve={resolve}
              onJump={jump}
            />
          )}
          rail={(open) => (
            <SessionDetailsRail
              open={open}
              runState={runState}
              elapsed={
                session?.lastEventAt ? duration(session.startedAt, session.lastEventAt) : undefined
              }
              stateLabel={view.starting ? "Starting" : undefined}
              sentence={record && !view.starting ? stateSentence(record, now) : undefined}
              live={runState === "running"}
              work={session?.work.primary}
              alsoMentioned={session?.work.alsoMentioned.map(({ ref }) => ref)}
              harness={reachFacts.agentName}
              repository={
                state.run.repository ??
                session?.run?.repository?.fullName ??
                sessionRepository({ ...session?.attributes })?.fullName
              }
              startedAt={session?.startedAt}
              kind={head.kind}
              {...side.rail}
            />
          )}
        />
      </AttachmentLoaderContext>
    </SessionLinkContext>
  );
}

/** What the backend knows beside the thread, which comes first. */
function useSessionFacts(head: SessionHead, view: ConversationViewModel, loading: boolean) {
  const { sessionId, entityId } = head;
  const { status, starting } = view;
  const api = useApi();
  const isRunning = status === "working" || status === "needs_input";
  const pace = isRunning ? RUNNING_PACE_MS : undefined;
  const detail = useScreenData(
    loading || !entityId ? undefined : () => api.query("sessions.detail", { sessionId, entityId }),
    `session:${sessionId}`,
    { pace },
  );
  const changes = useScreenData(
    loading ? undefined : () => api.query("sessions.changes", { sessionId }),
    `session-changes:${sessionId}`,
    { pace },
  );
  const standing = starting ? "starting" : status;
  useReloadAfter(standing, detail.reload);
  useReloadAfter(standing, changes.reload);
  const { readAt: changesReadAt = 0 } = changes.reading;
  return { facts: detail.data, changes: changes.data, changesReadAt, reloadFacts: detail.reload };
}

function runStateShown(status: ConversationStatus, told: RunState | undefined): RunState {
  if (status === "working" || status === "needs_input" || status === "background") return "running";
  return told ?? (status === "ended" ? "ended" : "left-open");
}

/** A mode that its harness does not describe has the same words twice. */
function modeNote({ label, line }: { label: string; line: string }): string {
  return `${[...new Set([`Mode: ${label}`, line])].join(". ")}.`;
}
