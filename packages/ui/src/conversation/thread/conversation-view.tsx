import { SessionRootContext } from "../../session/context.tsx";
import { useViewDuring } from "../fold/use-view-during.ts";
import type { ConversationProps } from "./conversation-props.ts";
import { PlainConversation, type RunFacts } from "./plain-conversation.tsx";
import { SessionPage, type SessionPageFacts, type SessionPageParts } from "./session-page.tsx";

export interface ConversationViewProps extends ConversationProps, RunFacts, SessionPageParts {
  /** What stands around the thread. Left out, the thread has one row above it and its changes beside it. */
  page?: SessionPageFacts;
}

/** A session: what was said and done, what waits for the person, and the way to steer. */
export function ConversationView({ page, ...props }: ConversationViewProps) {
  const view = useViewDuring(props.view, props.activity?.status);
  return (
    <SessionRootContext value={props.root ?? null}>
      {page ? (
        <SessionPage {...props} view={view} page={page} />
      ) : (
        <PlainConversation {...props} view={view} />
      )}
    </SessionRootContext>
  );
}
