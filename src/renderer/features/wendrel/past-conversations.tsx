import { RelativeTime } from "@quillmere/ui/format/time.tsx";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { WendrelConversation } from "@quillmere/ui/wendrel/conversation.ts";
import { HistoryList, HistoryPopover } from "@quillmere/ui/wendrel/history.tsx";
import { conversationFrom } from "@quillmere/ui/wendrel/recorded-conversation.ts";
import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from "react";
import { useApi, useNavigate, useRoute } from "../../shell/shell-context.ts";
import { pastConversations } from "./conversation-rows.ts";

const MOST_SESSIONS = 200;

/** Leads back to what the person has asked before. */
export function PastConversations({ conversation }: { conversation: WendrelConversation }) {
  const api = useApi();
  const { busy, threadId } = useSyncExternalStore(conversation.subscribe, conversation.getSnapshot);
  const [isOpen, setOpen] = useState(false);
  const [error, setError] = useState<string>();
  const picked = useRef<string>(undefined);
  const open = async (sessionId: string) => {
    setOpen(false);
    picked.current = sessionId;
    const { replies } = conversation.getSnapshot();
    // Who has asked something or picked another one meanwhile goes on with that.
    const isWanted = () =>
      picked.current === sessionId && conversation.getSnapshot().replies === replies;
    try {
      const messages = await api.query("wendrel.thread", { sessionId });
      if (isWanted()) conversation.resume(sessionId, conversationFrom(messages));
    } catch {
      if (!isWanted()) return;
      setError("That conversation could not open. Try again.");
      setOpen(true);
    }
  };
  const route = useRoute();
  const navigate = useNavigate();
  const wanted = route.kind === "wendrel" ? route.conversation : undefined;
  const arrive = useEffectEvent((sessionId: string) => {
    navigate({ kind: "wendrel" }, { replace: true });
    // An answer that is being written is never cut off by a link.
    if (!busy && sessionId !== threadId) void open(sessionId);
  });
  useEffect(() => {
    if (wanted) arrive(wanted);
  }, [wanted]);
  return (
    <HistoryPopover
      disabled={busy}
      isOpen={isOpen}
      onOpenChange={(next) => {
        setError(undefined);
        setOpen(next);
      }}
    >
      <Rows current={threadId} error={error} onOpen={(sessionId) => void open(sessionId)} />
    </HistoryPopover>
  );
}

interface RowsProps {
  current?: string;
  error?: string;
  onOpen: (sessionId: string) => void;
}

/** Read whenever they are shown. */
function Rows({ error, ...rest }: RowsProps) {
  const api = useApi();
  const { data, failure } = useScreenData(
    async () =>
      pastConversations((await api.query("sessions.list", { limit: MOST_SESSIONS })).sessions),
    "wendrel.conversations",
  );
  const unread = failure && "Past conversations could not load. Try again.";
  return (
    <HistoryList
      conversations={data}
      error={error ?? unread}
      formatTime={(iso) => <RelativeTime iso={iso} />}
      {...rest}
    />
  );
}
