import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import type { ConversationViewModel } from "@quillmere/ui/conversation/fold/view.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useApi } from "../../shell/shell-context.ts";
import { useReloadAfter } from "./use-reload-after.ts";

const RUNNING_PACE_MS = 30_000;

/** What the backend knows beside the thread, which comes first. */
export function useSessionFacts(head: SessionHead, view: ConversationViewModel, loading: boolean) {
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
  const isReading = entityId !== null && !detail.data && !detail.failure;
  return {
    facts: detail.data,
    /** The facts are still to come. */
    isReading,
    /** So is what the session brought. */
    areResultsToCome: isReading || (!changes.data && !changes.failure),
    changes: changes.data,
    changesReadAt,
    reloadFacts: detail.reload,
  };
}
