import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import { neededAnswer } from "@quillmere/schema/needed-answer.ts";
import type { SessionDetail } from "@quillmere/schema/procedures/session-records.ts";
import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import { hasHooks } from "@quillmere/session-runtime/has-hooks.ts";
import { hearsMidTurn } from "@quillmere/session-runtime/hears-mid-turn.ts";
import type { ConversationFeed } from "@quillmere/ui/conversation/fold/live-conversation.ts";
import type { ConversationStatus } from "@quillmere/ui/conversation/fold/view.ts";
import type { SteeringFacts } from "@quillmere/ui/conversation/rows/conversation-delivery.ts";
import type { ReachFacts } from "@quillmere/ui/conversation/steering/composer-target.ts";
import { agentIdentity } from "@quillmere/ui/marks/agents.ts";
import type { RunState } from "@quillmere/ui/session-state/run-state.ts";
import { runStateOf, stateSentence } from "@quillmere/ui/session-state/session-state.ts";

/** All that is known of a session. Its facts are read after its thread. */
export interface KnownSession {
  head: SessionHead;
  thread: Pick<ConversationFeed, "state" | "view" | "live" | "deliversAt">;
  facts?: SessionDetail;
  /** What the agent's computer says that it does. */
  doing?: AgentActivityStatus | null;
}

/** How a session stands on its page. */
export interface PageStanding {
  runState: RunState;
  /** In place of the state's own word. */
  stateLabel?: string;
  /** Where the run stands, once that is known. */
  sentence?: string;
  reach: ReachFacts;
  steering: SteeringFacts;
}

export function pageStanding(
  { head, thread, facts, doing }: KnownSession,
  now: number,
): PageStanding {
  const { state, view, live = false, deliversAt } = thread;
  const { kind, isCopy, isReader, wakeOn, startedBy: ownerName } = head;
  const session = facts?.session;
  const record = session && { ...session, neverStarted: facts.neverStarted };
  // A run that was asked for takes the messages that wait when it starts.
  const isReached = kind === "native" && (live || view.starting);
  const agent = state.agent ?? head.agent;
  const runReach = hearsMidTurn(agent) ? "queue" : "boundary";
  const reach = isReached ? runReach : (session?.reach ?? head.reach);
  const terminal = session?.terminal === true;
  const waitsFor = session?.waitsFor;
  const isWaiting = view.turn !== undefined && neededAnswer(view.turn, doing) !== undefined;
  return {
    runState: runStateShown(view.status, record && runStateOf(record, now)),
    stateLabel: view.starting ? "Starting" : undefined,
    sentence: record && !view.starting ? stateSentence(record, now, isWaiting) : undefined,
    reach: {
      sessionKind: kind,
      agentName: agentIdentity(agent).name,
      reach,
      steerable: session?.steerable === true,
      isAtRest: thread.live === false,
      isHookless: !hasHooks(agent),
      terminal,
      isCopy,
      isReader,
      waitsFor,
      wakeOn: reach === "none" ? wakeOn : undefined,
      ownerName,
    },
    steering: {
      captured: kind !== "native",
      terminal,
      waitsFor,
      deliversAt,
      ownerName,
      wakeOn: head.reach === "none" && !live ? wakeOn : undefined,
    },
  };
}

/** The thread tells first that something runs. */
function runStateShown(status: ConversationStatus, told: RunState | undefined): RunState {
  if (status === "working" || status === "needs_input" || status === "background") return "running";
  return told ?? (status === "ended" ? "ended" : "left-open");
}
