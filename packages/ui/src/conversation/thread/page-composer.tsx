import { slashMenuEntries } from "@quillmere/session-runtime/slash-menu.ts";
import { useMemo, useState } from "react";
import type { ConversationStatus } from "../fold/view.ts";
import type { SteeringFacts } from "../rows/conversation-delivery.ts";
import type { MessageTarget, ReachFacts } from "../steering/composer-target.ts";
import {
  type ComposerExtras,
  SteeringComposer,
  type SteeringComposerProps,
} from "../steering/steering-composer.tsx";

const DEAF = "Nothing is running this session, so a message would not reach the agent.";

export interface PageComposerProps
  extends Pick<SteeringComposerProps, "agentName" | "onSend" | "onInterrupt"> {
  status: ConversationStatus;
  /** The agent works, or something waits for an answer. */
  isWorking: boolean;
  agent?: string | null;
  /** Why nothing can be written, or null when it can. Left out, the session's status decides. */
  closedBecause?: string | null;
  steering?: SteeringFacts;
  reach?: ReachFacts;
  extras?: ComposerExtras;
}

/** The box under a session's page, as far as the session can hear. */
export function PageComposer(props: PageComposerProps) {
  const { status, isWorking, agent, closedBecause, steering, reach, ...box } = props;
  const [target, setTarget] = useState<MessageTarget>("agent");
  const commands = useMemo(() => slashMenuEntries(agent), [agent]);
  const isDeaf = (status === "ended" || status === "idle") && !steering?.wakeOn;
  const reason = closedBecause === undefined ? isDeaf && DEAF : closedBecause;
  return (
    <SteeringComposer
      {...box}
      working={isWorking}
      // The target line says what can be heard; the box itself stays open.
      disabledReason={(!reach && reason) || undefined}
      deliversAt={steering?.deliversAt}
      wakeOn={steering?.wakeOn}
      commands={commands}
      reach={reach && { facts: reach, target, onTarget: setTarget }}
    />
  );
}
