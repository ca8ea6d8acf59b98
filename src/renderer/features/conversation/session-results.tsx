import type { SessionDetail } from "@quillmere/schema/procedures/session-records.ts";
import type { ConversationItem } from "@quillmere/ui/conversation/fold/item.ts";
import { digestFromDetail } from "@quillmere/ui/session/session-digest.ts";
import { SessionOutcome, SessionProduced } from "@quillmere/ui/session/session-produced.tsx";
import { quietly } from "../../lib/quietly.ts";
import { useBridge, useNavigate } from "../../shell/shell-context.ts";

interface ResultsProps {
  items: readonly ConversationItem[];
  onJump: (eventId: string) => void;
}

export interface ProducedSoFarProps extends ResultsProps {
  facts: SessionDetail;
  changes: Parameters<typeof digestFromDetail>[1];
  isRunning: boolean;
  onOpenFiles: () => void;
}

/** What the session has brought so far, in short: it stands above the thread. */
export function ProducedSoFar(props: ProducedSoFarProps) {
  const { facts, changes, isRunning, items, onJump, onOpenFiles } = props;
  const bridge = useBridge();
  const navigate = useNavigate();
  const openUrl = (url: string) => quietly(bridge.openExternal(url));
  return (
    <SessionProduced
      digest={digestFromDetail(facts, changes)}
      live={isRunning}
      resolve={(eventId) => textOf(items, eventId)}
      onJump={onJump}
      onOpenIssue={({ entityId, url }) => {
        if (entityId) navigate.open({ kind: "issue", id: entityId });
        else if (url) openUrl(url);
      }}
      onOpenUrl={openUrl}
      onOpenFiles={onOpenFiles}
    />
  );
}

/** What came of the session, as far as it is known. */
export function KnownOutcome({ facts, items, onJump }: ResultsProps & { facts?: SessionDetail }) {
  return (
    <SessionOutcome
      distillate={facts?.distillate}
      fallbackText={facts?.lastMessage?.text}
      memories={facts?.decisions ?? []}
      resolve={(eventId) => textOf(items, eventId)}
      onJump={onJump}
    />
  );
}

function textOf(items: readonly ConversationItem[], eventId: string): string | undefined {
  const item = items.find(({ id }) => id === eventId);
  return item?.kind === "message" ? item.text : undefined;
}
