import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { reduceConversation } from "@quillmere/ui/conversation/fold/reducer.ts";
import { emptyConversation } from "@quillmere/ui/conversation/fold/state.ts";
import { madeConversation, madeInput } from "@quillmere/ui/conversation/fold/test-conversation.ts";
import { viewOf } from "@quillmere/ui/conversation/fold/view.ts";
import { ConversationView } from "@quillmere/ui/conversation/thread/conversation-view.tsx";
import { useMemo, useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

const LENGTHS = [200, 100_000];

/** A whole session's page, with a history of any length already read. */
export function Conversations() {
  const [state, setState] = useState(emptyConversation);
  const [isShown, setShown] = useState(false);
  const view = useMemo(() => viewOf(state, true), [state]);
  const { size } = state.seen;
  const fold = (count: number) => {
    setShown(false);
    setState(reduceConversation(emptyConversation("codex"), madeConversation(count)));
  };
  return (
    <Group title="A session's page" wide>
      <Row>
        {LENGTHS.map((count) => (
          <SecondaryButton key={count} onClick={() => fold(count)}>
            {count} events
          </SecondaryButton>
        ))}
        <SecondaryButton onClick={() => setShown(true)}>Open the page</SecondaryButton>
        <SecondaryButton onClick={() => setState(reduceConversation(state, [madeInput(size)]))}>
          New event
        </SecondaryButton>
      </Row>
      {isShown && (
        <Framed>
          <div style={{ height: 600 }}>
            <ConversationView
              view={view}
              sessionId="made"
              agent="codex"
              page={{ runState: "running", pillLabel: "Running" }}
              onSend={async () => undefined}
            />
          </div>
        </Framed>
      )}
    </Group>
  );
}
