import { slashMenuEntries } from "@quillmere/session-runtime/slash-menu.ts";
import { useMemo } from "react";
import { useDraft } from "../../composer/use-draft.ts";
import type { ReachFacts } from "../steering/composer-target.ts";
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
  const place = composer?.draftKey;
  // A half-written note for the room must not reach the agent when its writer comes back to it.
  const [target, setTarget, forgetTarget] = useDraft(place && `to:${place}`);
  const commands = useMemo(() => slashMenuEntries(agent), [agent]);
  const isDeaf = (view.status === "ended" || view.status === "idle") && !steering?.wakeOn;
  const reason = composerDisabled === undefined ? isDeaf && DEAF : composerDisabled;
  return (
    <SteeringComposer
      agentName={agentName}
      onSend={async (...message) => {
        await session.onSend(...message);
        forgetTarget();
      }}
      onInterrupt={session.onInterrupt}
      onTyping={session.onTyping}
      extras={composer}
      working={isWorkingIn(view)}
      // The target line says what can be heard; the box itself stays open.
      disabledReason={(!reach && reason) || undefined}
      deliversAt={steering?.deliversAt}
      wakeOn={steering?.wakeOn}
      commands={commands}
      reach={
        reach && {
          facts: reach,
          target: target === "room" ? target : "agent",
          onTarget: setTarget,
        }
      }
    />
  );
}
