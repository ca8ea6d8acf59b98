import type { ActivityView } from "@quillmere/schema/activity.ts";
import type { ReactNode } from "react";
import type { ForkAgent, ForkSession } from "../../session/fork-dialog.tsx";
import type { SessionRename } from "../../session/session-title.tsx";
import type { ConversationViewModel } from "../fold/view.ts";
import type { AnswerPermission } from "../rows/answers.ts";
import type { SteeringFacts } from "../rows/conversation-delivery.ts";
import type { MessageTarget } from "../steering/composer-target.ts";
import type { ComposerExtras, SteeringComposerProps } from "../steering/steering-composer.tsx";
import type { ThreadReading, ThreadSpeakers } from "./conversation-thread.tsx";
import type { NeverStartedFacts } from "./empty-conversation.tsx";

/** A session as each layout of it shows it. Whatever a host leaves out takes its control with it. */
export interface ConversationProps extends ThreadReading, ThreadSpeakers {
  view: ConversationViewModel;
  sessionId: string;
  root?: string | null;
  /** Other checkouts of its repository that the session worked in. */
  otherFolders?: readonly string[];
  /** Why the last read failed. */
  error?: string;
  onSend: (text: string, target?: MessageTarget) => Promise<unknown>;
  /** Answers a question that no request carries. Left out, the answer is sent as a message. */
  onAnswerQuestion?: (text: string) => Promise<unknown>;
  onInterrupt?: SteeringComposerProps["onInterrupt"];
  /** The person changed the words in the box. */
  onTyping?: () => void;
  onStop?: () => Promise<unknown>;
  onStopBackground?: (jobs: string[]) => Promise<unknown>;
  onAnswerPermission?: AnswerPermission;
  neverStarted?: NeverStartedFacts;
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
}

/** The agent works, or something waits for an answer. */
export const isWorkingIn = ({ status, needsInput }: ConversationViewModel): boolean =>
  status === "working" || needsInput.length > 0;
