import { slashMenuEntries } from "@quillmere/session-runtime/slash-menu.ts";
import { useMemo, useState } from "react";
import type { MessageTarget, ReachFacts } from "../steering/composer-target.ts";
import { SteeringComposer } from "../steering/steering-composer.tsx";
import { type ConversationProps, isWorkingIn } from "./conversation-props.ts";

const DEAF = "Nothing is running this session, so a message would not reach the agent.";

export interface PageComposerProps {
  session: ConversationProps;
  /** Whom a message can reach. Left out, the agent alone. */
  reach?: ReachFacts;
}

/** The box under a session, as far as the session can hear. */
export function PageComposer({ session, reach }: PageComposerProps) {
  const { view, agent, agentName, composerDisabled, steering, composer } = session;
  const [target, setTarget] = useState<MessageTarget>("agent");
  const commands = useMemo(() => slashMenuEntries(agent), [agent]);
  const isDeaf = (view.status === "ended" || view.status === "idle") && !steering?.wakeOn;
  const reason = composerDisabled === undefined ? isDeaf && DEAF : composerDisabled;
  return (
    <SteeringComposer
      agentName={agentName}
      onSend={session.onSend}
      onInterrupt={session.onInterrupt}
      onTyping={session.onTyping}
      extras={composer}
      working={isWorkingIn(view)}
      // The target line says what can be heard; the box itself stays open.
      disabledReason={(!reach && reason) || undefined}
      deliversAt={steering?.deliversAt}
      wakeOn={steering?.wakeOn}
      commands={commands}
      reach={reach && { facts: reach, target, onTarget: setTarget }}
    />
  );
}
